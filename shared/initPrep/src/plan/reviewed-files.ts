import { lstatSync } from "node:fs";
import { toGitSpelling } from "../project/copy-rules.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import { resolveEnvFileArtifactSource } from "./setup-artifact-source.ts";
import type { SetupPlan } from "./setup-plan.ts";

/** What lay at the places that the person has reviewed: a file keeps its identity under another name. */
export type ReviewedFiles = Readonly<Record<string, string>>;

/** Null where nothing can be seen, and on disks that know no time of birth: there, the next file may have the same number. */
export function identifyFile(path: string): string | null {
  try {
    const { birthtimeNs, dev, ino } = lstatSync(path, { bigint: true });
    return birthtimeNs ? [dev, ino, birthtimeNs].join(":") : null;
  } catch {
    return null;
  }
}

export function identifyReviewedFiles({
  homeDir,
  known = {},
  projectLayout,
  setupPlan: { envFiles, externalConfigs, extraArtifacts, secretFiles },
}: {
  homeDir?: string;
  /** Of an earlier look, for what has gone from its place since. */
  known?: ReviewedFiles;
  projectLayout: Pick<DesktopProjectLayout, "projectRoot">;
  setupPlan: SetupPlan;
}): ReviewedFiles {
  const files = [...envFiles, ...secretFiles, ...externalConfigs, ...extraArtifacts].flatMap(({ path }) => {
    const source = resolveEnvFileArtifactSource({ entryPath: path, homeDir, projectLayout })?.sourcePath;
    const identity = source && (identifyFile(source) ?? known[toGitSpelling(source)]);
    return identity ? [[toGitSpelling(source), identity]] : [];
  });
  return Object.fromEntries(files);
}

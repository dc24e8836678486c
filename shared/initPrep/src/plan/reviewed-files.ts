import { lstatSync } from "node:fs";
import { toGitSpelling } from "../project/copy-rules.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import { resolveEnvFileArtifactSource } from "./setup-artifact-source.ts";
import type { SetupPlan } from "./setup-plan.ts";

/** The identities of the reviewed files, by path. A file keeps its identity when it gets another name. */
export type ReviewedFiles = Readonly<Record<string, string>>;

/** Null if the file is missing or has no creation time: its inode number alone may later belong to another file. */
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
  /** The identities from an earlier call, for files that have gone from their place since. */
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

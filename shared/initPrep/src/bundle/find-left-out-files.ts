import { realpath } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import type { UntrackedExclusions } from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { identifyFile, type ReviewedFiles } from "../plan/reviewed-files.ts";
import { resolveEnvFileArtifactSource } from "../plan/setup-artifact-source.ts";
import type { SetupPlan } from "../plan/setup-plan.ts";
import { toGitSpelling } from "../project/copy-rules.ts";
import { listSetupArtifacts } from "./list-setup-artifacts.ts";

/** What the person has unticked in the review. */
export interface LeftOutFiles {
  /** Files and folders on this computer. */
  paths: readonly string[];
  /** Of a folder and what lies in it, the nearer decision holds, also where it has another name by now. */
  has(path: string): boolean;
}

export const NOTHING_LEFT_OUT: LeftOutFiles = { paths: [], has: () => false };

/**
 * Finds what may travel in no way: not as an artifact, and neither as an untracked file, as a local change or in a folder that
 * somebody has approved.
 */
export async function findLeftOutFiles({
  approvedPlan,
  homeDir,
  projectRoot,
  reviewedFiles = {},
  reviewedPlan,
  untrackedExclusions = null,
}: {
  approvedPlan: SetupPlan;
  homeDir: string;
  projectRoot: string;
  reviewedFiles?: ReviewedFiles;
  reviewedPlan: SetupPlan;
  /** Only say what stays of files that git doesn't track. */
  untrackedExclusions?: UntrackedExclusions | null;
}): Promise<LeftOutFiles> {
  const decisions = new Map<string, "travels" | "stays">();
  const decide = (path: string, decision: "travels" | "stays") => decisions.set(toGitSpelling(path), decision);
  // A folder around the project stays, and not the work in the project.
  decide(projectRoot, "travels");
  for (const path of untrackedExclusions?.excludedPaths ?? []) decide(resolve(projectRoot, path), "stays");
  for (const [plan, decision] of [
    [reviewedPlan, "stays"],
    [approvedPlan, "travels"],
  ] as const) {
    for (const { copy, entry } of listSetupArtifacts(plan)) {
      // Nobody has unticked the shells' start-up files, which begin so. They may be what the project is about.
      if (copy?.kind === "shell_rc") continue;
      const projectLayout = { projectRoot };
      const sourcePath = resolveEnvFileArtifactSource({ entryPath: entry.path, homeDir, projectLayout })?.sourcePath;
      if (!sourcePath) continue;
      // A link and what it leads to are one secret.
      for (const path of [sourcePath, await realpath(sourcePath).catch(() => sourcePath)]) {
        decide(path, decision);
      }
    }
  }
  const paths = [...decisions.keys()].filter((path) => decisions.get(path) === "stays");
  if (paths.length === 0) return NOTHING_LEFT_OUT;
  const moved = new Set(
    paths.flatMap((path) => {
      const identity = reviewedFiles[path];
      return identity && identity !== identifyFile(path) ? identity : [];
    }),
  );
  return { has: (path) => has(toGitSpelling(path)), paths };

  function has(path: string): boolean {
    const decision = decisions.get(path);
    if (decision) return decision === "stays";
    const identity = moved.size > 0 && identifyFile(path);
    const folder = dirname(path);
    return (identity && moved.has(identity)) || (folder !== path && has(folder));
  }
}

import { realpath } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import type { UntrackedExclusions } from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { identifyFile, type ReviewedFiles } from "../plan/reviewed-files.ts";
import { resolveEnvFileArtifactSource } from "../plan/setup-artifact-source.ts";
import type { SetupPlan } from "../plan/setup-plan.ts";
import { toGitSpelling } from "../project/copy-rules.ts";
import { listSetupArtifacts } from "./list-setup-artifacts.ts";

/** The files and folders that the person has unticked in the review. */
export interface LeftOutFiles {
  /** Files and folders on this computer. */
  paths: readonly string[];
  /**
   * Whether a path was unticked. For a path that was neither ticked nor unticked itself, the nearest folder that was
   * decides. Also recognizes renamed files and folders.
   */
  has(path: string): boolean;
}

export const NOTHING_LEFT_OUT: LeftOutFiles = { paths: [], has: () => false };

/**
 * Finds what mustn't travel in any way: neither as an artifact, nor as an untracked file, as a local change or within a
 * folder that the person has approved.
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
  /**
   * Chosen for untracked files only, but `has` applies them to tracked files, too. Don't pass them if the result
   * decides which of a repository's tracked files travel.
   */
  untrackedExclusions?: UntrackedExclusions | null;
}): Promise<LeftOutFiles> {
  const decisions = new Map<string, "travels" | "stays">();
  const decide = (path: string, decision: "travels" | "stays") => decisions.set(toGitSpelling(path), decision);
  // Leaving out a folder around the project doesn't leave out the project.
  decide(projectRoot, "travels");
  for (const path of untrackedExclusions?.excludedPaths ?? []) decide(resolve(projectRoot, path), "stays");
  for (const [plan, decision] of [
    [reviewedPlan, "stays"],
    [approvedPlan, "travels"],
  ] as const) {
    for (const { copy, entry } of listSetupArtifacts(plan)) {
      // Not a decision: shell start-up files are unticked by default, and a project of dotfiles may consist of them.
      if (copy?.kind === "shell_rc") continue;
      const projectLayout = { projectRoot };
      const sourcePath = resolveEnvFileArtifactSource({ entryPath: entry.path, homeDir, projectLayout })?.sourcePath;
      if (!sourcePath) continue;
      // A decision on a link holds also for what it leads to.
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

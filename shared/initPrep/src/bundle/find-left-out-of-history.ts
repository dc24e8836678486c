import { join } from "node:path";
import type { LeftOut } from "../git/read-stashes.ts";
import type { WorkDecisions } from "../local-work/choose-work.ts";
import { findUnticked } from "../local-work/untracked-defaults.ts";
import type { RepoPayload } from "./repo-payload.ts";

/** Returns what mustn't travel in a stash or a reflog, either. Null when nothing is left out. */
export function findLeftOutOfHistory(
  { displayPrefix, leftOut, repoRoot }: RepoPayload,
  { copyLocalChanges, includeUntrackedArchives, untrackedExclusionMatcher }: WorkDecisions,
): LeftOut {
  if (!copyLocalChanges) return "uncommitted";
  const { excludedPaths, isExcluded } = findUnticked(untrackedExclusionMatcher);
  if (includeUntrackedArchives && leftOut.paths.length === 0 && excludedPaths.length === 0) return null;
  const excluded = new Set(excludedPaths);
  return (path, isNew) => {
    const displayPath = displayPrefix + path;
    // Leaving out a folder leaves out only the new files in it.
    return (
      leftOut.has(join(repoRoot, path)) ||
      (isNew ? !includeUntrackedArchives || isExcluded(displayPath) : excluded.has(displayPath))
    );
  };
}

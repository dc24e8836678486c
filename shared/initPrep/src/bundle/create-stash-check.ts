import { join } from "node:path";
import type { UntrackedExclusionMatcher } from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import type { IsLeftOut } from "../git/read-stashes.ts";
import { findUnticked } from "../local-work/untracked-defaults.ts";
import type { RepoPayload } from "./repo-payload.ts";

/** Says which files may not travel in a stash either. Null where nobody has left out any. */
export function createStashCheck(
  { displayPrefix, leftOut, repoRoot }: RepoPayload,
  matcher: UntrackedExclusionMatcher | null,
): IsLeftOut | null {
  const { excludedPaths, isExcluded } = findUnticked(matcher);
  if (leftOut.paths.length === 0 && excludedPaths.length === 0) return null;
  const excluded = new Set(excludedPaths);
  return (path, isNew) => {
    const displayPath = displayPrefix + path;
    // A folder is left out with its new files alone.
    return leftOut.has(join(repoRoot, path)) || (isNew ? isExcluded(displayPath) : excluded.has(displayPath));
  };
}

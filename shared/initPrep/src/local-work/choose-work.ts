import type { UntrackedExclusionMatcher } from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import type { FolderWork } from "./local-work.ts";
import { findUnticked } from "./untracked-defaults.ts";

/** Which uncommitted work travels, as the person has decided. */
export interface WorkDecisions {
  copyLocalChanges: boolean;
  /** Whether new files travel. */
  includeUntrackedArchives: boolean;
  /** The new and hidden files that stay here. Null for none. */
  untrackedExclusionMatcher: UntrackedExclusionMatcher | null;
  /**
   * Files that were already in git's index when the person decided, and so shown as changes. Their paths begin at the
   * project's root.
   */
  addedFiles?: readonly string[];
}

/**
 * How a file's changes get to the machine:
 *
 * - patch: by the repository's patches
 * - staged: only what was staged before the person hid the file
 * - copy: as the file lies here
 * - large: not at all, unless Git LFS keeps the file, since git then has only a pointer to it
 * - unticked: not at all, since the person left it out while it was new, and added it to git later
 * - stays: not at all
 */
export type Way = "patch" | "staged" | "copy" | "large" | "unticked" | "stays";

/** Keyed by paths from the repository's root. Files without an entry hadn't changed when the work was listed. */
export type ChosenWork = ReadonlyMap<string, Way>;

/** Decides how each changed or hidden file of a repository travels, from all of the person's decisions. */
export function chooseWork(
  folders: readonly FolderWork[],
  {
    addedFiles,
    copyLocalChanges,
    displayPrefix,
    includeUntrackedArchives,
    isLeftOut,
    untrackedExclusionMatcher,
  }: WorkDecisions & {
    /** Put before a path from the repository's root to get the path that people see. */
    displayPrefix: string;
    /** Whether the person has unticked the file in the review. Takes its path from the repository's root. */
    isLeftOut(path: string): boolean;
  },
): ChosenWork {
  const ways = new Map<string, Way>();
  const excludedPaths = new Set(untrackedExclusionMatcher?.excludedPaths);
  const unticked = findUnticked(untrackedExclusionMatcher);
  const seenAsChanges = new Set(addedFiles);
  // Leaving out a folder leaves out only the files that were new when the person saw it.
  const isUnticked = (path: string) =>
    excludedPaths.has(path) || (!seenAsChanges.has(path) && unticked.isExcluded(path));
  for (const { added, changed, hidden, kind } of folders) {
    const isOwn = kind === "repository";
    const copy: Way = includeUntrackedArchives ? "copy" : "stays";
    for (const path of changed) {
      if (isLeftOut(path)) ways.set(path, "stays");
      else if (copyLocalChanges) ways.set(path, isOwn ? "patch" : copy);
      else ways.set(path, isOwn ? "large" : "stays");
    }
    for (const path of added) {
      if (!copyLocalChanges) ways.set(path, "stays");
      else if (ways.get(path) !== "stays" && isUnticked(displayPrefix + path)) ways.set(path, "unticked");
    }
    for (const path of hidden) {
      const isChosen =
        includeUntrackedArchives && !untrackedExclusionMatcher?.isExcluded(displayPrefix + path) && !isLeftOut(path);
      if (isChosen) ways.set(path, isOwn && copyLocalChanges ? "patch" : "copy");
      else ways.set(path, isOwn && ["patch", "unticked"].includes(ways.get(path)!) ? "staged" : "stays");
    }
  }
  return ways;
}

/** Whether the content of a Git LFS file is copied as it is here. Git itself has only a pointer to it. */
export function takesLargeFile(chosen: ChosenWork, path: string): boolean {
  return [undefined, "patch", "large"].includes(chosen.get(path));
}

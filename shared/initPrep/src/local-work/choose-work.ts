import type { UntrackedExclusionMatcher } from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import type { FolderWork } from "./local-work.ts";
import { findUnticked } from "./untracked-defaults.ts";

/** What of a project's uncommitted work travels, as the person has decided. */
export interface WorkDecisions {
  copyLocalChanges: boolean;
  /** Whether new files travel. */
  includeUntrackedArchives: boolean;
  /** What of new and hidden files stays here. Null for nothing. */
  untrackedExclusionMatcher: UntrackedExclusionMatcher | null;
  /** The new files of which git knew before, from the project's root: people saw them as changes. By default, none. */
  addedFiles?: readonly string[];
}

/**
 * How what has changed in a file gets to the machine:
 *
 * - patch: by the repository's patches
 * - staged: only what was staged before the person hid the file
 * - copy: as the file lies here
 * - large: not at all, unless Git LFS keeps the file, since git then has only a pointer to it
 * - unticked: not at all, since the person left it out while it was new. Git was told of it later
 * - stays: not at all
 */
export type Way = "patch" | "staged" | "copy" | "large" | "unticked" | "stays";

/** By the paths from the repository's root. Who isn't among them hadn't changed when the work was listed. */
export type ChosenWork = ReadonlyMap<string, Way>;

/** Decides once for each changed or hidden file of a repository, out of all that the person has ticked. */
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
    /** Goes before the paths that people see. */
    displayPrefix: string;
    /** Whether the person has unticked the file in the review. Takes its path from the repository's root. */
    isLeftOut(path: string): boolean;
  },
): ChosenWork {
  const ways = new Map<string, Way>();
  const excludedPaths = new Set(untrackedExclusionMatcher?.excludedPaths);
  const unticked = findUnticked(untrackedExclusionMatcher);
  const seenAsChanges = new Set(addedFiles);
  // A folder is left out with the files alone that were new when people saw it.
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

/** Whether a file that Git LFS keeps comes as it lies here, beside the pointer to it. */
export function takesLargeFile(chosen: ChosenWork, path: string): boolean {
  return [undefined, "patch", "large"].includes(chosen.get(path));
}

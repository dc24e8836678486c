import { join } from "node:path";
import { findEntry } from "./find-entry.ts";
import { locateGitDir } from "./locate-git-dir.ts";

/** Files in git's directory that show an unfinished operation. Rebases come first: they can also create the others. */
const TRACES = [
  ["rebase-merge", "rebase"],
  ["rebase-apply/applying", "am"],
  ["rebase-apply", "rebase"],
  ["MERGE_HEAD", "merge"],
  ["CHERRY_PICK_HEAD", "cherry-pick"],
  ["REVERT_HEAD", "revert"],
  ["BISECT_LOG", "bisect"],
] as const;

/** The git command that a checkout is in the middle of; null where there is none. */
export function findUnfinishedOperation(repoRoot: string): (typeof TRACES)[number][1] | null {
  const { gitDir } = locateGitDir(repoRoot);
  return TRACES.find(([name]) => findEntry(join(gitDir, name)))?.[1] ?? null;
}

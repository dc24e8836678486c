import { join } from "node:path";
import { findEntry } from "./find-entry.ts";

/** Whether a file may not travel. Gets its path from the repository's root, and whether the commit below didn't have it. */
export type IsLeftOut = (path: string, isNew: boolean) => boolean;

export interface Stashes {
  /** Those that travel, the newest first. One that their log doesn't have stays here: nobody sees it. */
  commits: string[];
  /** Git gives them only together, so one file that has to stay here keeps them all. */
  stayHere: boolean;
}

/** Looks through the stashes of a git directory for files that may not travel, also for those that git ignored. */
export async function readStashes({
  git,
  gitDir,
  isLeftOut,
}: {
  /** Runs git there, and gives what it prints. */
  git(args: readonly string[], input?: string): Promise<string>;
  gitDir: string;
  /** Null where all may travel. */
  isLeftOut: IsLeftOut | null;
}): Promise<Stashes> {
  const list = mayHaveStashes(gitDir) ? await git(["stash", "list", "--no-show-signature", "--format=%H %P"]) : "";
  const stashes = list.split("\n").filter(Boolean);
  const commits = stashes.map((stash) => stash.split(" ", 1)[0]!);
  if (commits.length === 0 || !isLeftOut) return { commits, stayHere: false };
  // Each has a commit for what was staged, and maybe one of its own for the files that git didn't track.
  const comparisons = stashes.flatMap((stash) => {
    const [commit, base, staged, untracked] = stash.split(" ");
    return [`${commit} ${base}`, staged && `${staged} ${base}`, untracked].filter(Boolean);
  });
  const compare = ["diff-tree", "--stdin", "--root", "-r", "-z", "--name-status", "--no-commit-id"];
  const answer = await git([...compare, "--no-renames", "--diff-filter=d"], `${comparisons.join("\n")}\n`);
  const items = answer.split("\0");
  const stayHere = items.some((path, index) => index % 2 === 1 && isLeftOut(path, items[index - 1] === "A"));
  return { commits: stayHere ? [] : commits, stayHere };
}

/** Git has a log of them, or a table of references with all logs. */
export function mayHaveStashes(gitDir: string): boolean {
  return ["logs/refs/stash", "reftable"].some((name) => findEntry(join(gitDir, name)));
}

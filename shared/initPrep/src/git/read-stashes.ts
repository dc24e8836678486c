import { join } from "node:path";
import { findEntry } from "./find-entry.ts";
import { inspectGit, readGit } from "./inspection-git.ts";
import { locateGitDir } from "./locate-git-dir.ts";

/** Whether a file may not travel. Gets its path from the repository's root, and whether the commit below didn't have it. */
export type IsLeftOut = (path: string, isNew: boolean) => boolean;

/** What no stash or log may bring along: such files, or all that isn't committed. Null where everything travels. */
export type LeftOut = IsLeftOut | "uncommitted" | null;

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
  leftOut,
}: {
  /** Runs git there, and gives what it prints. */
  git(args: readonly string[], input?: string): Promise<string>;
  gitDir: string;
  leftOut: LeftOut;
}): Promise<Stashes> {
  const list = mayHaveStashes(gitDir) ? await git(["stash", "list", "--no-show-signature", "--format=%H %P"]) : "";
  const stashes = list.split("\n").filter(Boolean);
  const commits = stashes.map((stash) => stash.split(" ", 1)[0]!);
  if (commits.length === 0 || !leftOut) return { commits, stayHere: false };
  if (leftOut === "uncommitted") return { commits: [], stayHere: true };
  // Each has a commit for what was staged, and maybe one of its own for the files that git didn't track.
  const comparisons = stashes.flatMap((stash) => {
    const [commit, base, staged, untracked] = stash.split(" ");
    return [`${commit} ${base}`, staged && `${staged} ${base}`, untracked].filter(Boolean);
  });
  const compare = ["diff-tree", "--stdin", "--root", "-r", "-z", "--name-status", "--no-commit-id"];
  const answer = await git([...compare, "--no-renames", "--diff-filter=d"], `${comparisons.join("\n")}\n`);
  const items = answer.split("\0");
  const stayHere = items.some((path, index) => index % 2 === 1 && leftOut(path, items[index - 1] === "A"));
  return { commits: stayHere ? [] : commits, stayHere };
}

/** Whether one of them has files that git didn't track. Those lie in a third parent, which can be empty. */
export async function doStashesHoldNewFiles(folder: string): Promise<boolean> {
  if (!mayHaveStashes(locateGitDir(folder).commonDir)) return false;
  const parents = await readGit(folder, ["stash", "list", "--no-show-signature", "--format=%P"]);
  const commits = parents?.match(/(?<=^\w+ \w+ )\w+/gm);
  if (!commits) return false;
  const list = ["diff-tree", "--stdin", "--root", "--name-status", "--no-commit-id"];
  return (await inspectGit(folder, list, { input: `${commits.join("\n")}\n` })) !== "";
}

/** Git has a log of them, or a table of references with all logs. */
export function mayHaveStashes(gitDir: string): boolean {
  return ["logs/refs/stash", "reftable"].some((name) => findEntry(join(gitDir, name)));
}

import { join } from "node:path";
import { findEntry } from "./find-entry.ts";
import { inspectGit, readGit } from "./inspection-git.ts";
import { locateGitDir } from "./locate-git-dir.ts";
import { ignoreExit } from "./run-command.ts";
import { TRAVELLING_REFERENCES } from "./travelling-references.ts";

/** Whether a file mustn't travel. `path` begins at the repository's root. `isNew` means that HEAD lacks the file. */
export type IsLeftOut = (path: string, isNew: boolean) => boolean;

/** What mustn't travel with a stash or a log: some files, or all that isn't committed. Null if everything travels. */
export type LeftOut = IsLeftOut | "uncommitted" | null;

export interface Stashes {
  /** The stashes that travel, the newest first. Stashes that `git stash list` doesn't show stay here. */
  commits: string[];
  /** Whether the stashes stay here. They travel only together, so one file that has to stay here keeps them all. */
  stayHere: boolean;
}

/** Gives what git prints. */
type RunGit = (args: readonly string[], input?: string) => Promise<string>;

/** Lists the stashes that travel: none if they would bring along a file that mustn't travel, even an ignored one. */
export async function readStashes({
  git,
  gitDir,
  leftOut,
}: {
  /** Runs git in the repository to which `gitDir` belongs. */
  git: RunGit;
  gitDir: string;
  leftOut: LeftOut;
}): Promise<Stashes> {
  const list = mayHaveStashes(gitDir) ? await git(["stash", "list", "--no-show-signature", "--format=%H"]) : "";
  const commits = list.split("\n").filter(Boolean);
  const stayHere = await doBringLeftOut(git, commits, leftOut);
  return { commits: stayHere ? [] : commits, stayHere };
}

/** Whether these commits, to which no reference leads, would bring along what mustn't travel. */
export async function doBringLeftOut(git: RunGit, commits: readonly string[], leftOut: LeftOut): Promise<boolean> {
  if (commits.length === 0 || !leftOut) return false;
  if (leftOut === "uncommitted") return true;
  const files = await findNewVersions(git, commits).catch(ignoreExit(128));
  // A partial clone may lack objects that git needs for this list. The answer is then yes, to be safe.
  return !files || files.some(({ isNew, path }) => leftOut(path, isNew));
}

/** Lists files whose version in these commits is in neither HEAD nor any travelling reference. */
async function findNewVersions(git: RunGit, commits: readonly string[]): Promise<{ path: string; isNew: boolean }[]> {
  const head = await git(["rev-parse", "--quiet", "--verify", "HEAD"]).catch(ignoreExit(1));
  // Includes the commit on which the person stashed, if they have undone it since: it travels with the stash.
  const range = [...commits, "--not", ...TRAVELLING_REFERENCES, "HEAD", "--"];
  const others = await git(["rev-list", "--parents", "--ignore-missing", ...range]);
  if (!others) return [];
  // A stash's third parent has only untracked files. Compared with HEAD, it would list all of HEAD's files as deleted.
  const untracked = new Set(others.match(/(?<=^\w+ \w+ \w+ )\w+$/gm));
  // HEAD counts as one more parent: it may have the files of a branch that was merged and deleted, or of a first commit
  // that was amended.
  const addHead = (line: string) => (untracked.has(line) ? line : `${line} ${head}`);
  const comparisons = head ? others.replace(/.+/g, addHead) : others;
  const compare = ["diff-tree", "--stdin", "--root", "-r", "-c", "-z", "--name-status", "--no-commit-id"];
  const items = (await git([...compare, "--no-renames"], `${comparisons}\n`)).split("\0");
  const paths = items.filter((_item, index) => index % 2 === 1 && !items[index - 1]!.startsWith("D"));
  const known = new Set(head && (await git(["ls-tree", "-r", "-z", "--full-tree", "--name-only", head])).split("\0"));
  return paths.map((path) => ({ path, isNew: !known.has(path) }));
}

/** Whether a stash has files that git didn't track. Those lie in a third parent, which can be empty. */
export async function doStashesHoldNewFiles(folder: string): Promise<boolean> {
  if (!mayHaveStashes(locateGitDir(folder).commonDir)) return false;
  const parents = await readGit(folder, ["stash", "list", "--no-show-signature", "--format=%P"]);
  const commits = parents?.match(/(?<=^\w+ \w+ )\w+/gm);
  if (!commits) return false;
  const list = ["diff-tree", "--stdin", "--root", "--name-status", "--no-commit-id"];
  return (await inspectGit(folder, list, { input: `${commits.join("\n")}\n` })) !== "";
}

/** Whether git has a log of stashes, or a reftable, which holds all logs. */
export function mayHaveStashes(gitDir: string): boolean {
  return ["logs/refs/stash", "reftable"].some((name) => findEntry(join(gitDir, name)));
}

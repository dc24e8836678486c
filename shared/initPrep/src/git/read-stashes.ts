import { join } from "node:path";
import { findEntry } from "./find-entry.ts";
import { inspectGit, readGit } from "./inspection-git.ts";
import { locateGitDir } from "./locate-git-dir.ts";
import { ignoreExit } from "./run-command.ts";
import { TRAVELLING_REFERENCES } from "./travelling-references.ts";

/** Whether a file may not travel. Gets its path from the repository's root, and whether HEAD lacks it. */
export type IsLeftOut = (path: string, isNew: boolean) => boolean;

/** What no stash or log may bring along: such files, or all that isn't committed. Null where everything travels. */
export type LeftOut = IsLeftOut | "uncommitted" | null;

export interface Stashes {
  /** Those that travel, the newest first. One that their log doesn't have stays here: nobody sees it. */
  commits: string[];
  /** Git gives them only together, so one file that has to stay here keeps them all. */
  stayHere: boolean;
}

/** Gives what git prints. */
type RunGit = (args: readonly string[], input?: string) => Promise<string>;

/** Looks through all that the stashes of a git directory bring along for files that may not travel, ignored ones among them. */
export async function readStashes({
  git,
  gitDir,
  leftOut,
}: {
  /** Runs it there. */
  git: RunGit;
  gitDir: string;
  leftOut: LeftOut;
}): Promise<Stashes> {
  const list = mayHaveStashes(gitDir) ? await git(["stash", "list", "--no-show-signature", "--format=%H"]) : "";
  const commits = list.split("\n").filter(Boolean);
  const stayHere = await doBringLeftOut(git, commits, leftOut);
  return { commits: stayHere ? [] : commits, stayHere };
}

/** Whether these commits, which no name leads to, would take along what may not travel. */
export async function doBringLeftOut(git: RunGit, commits: readonly string[], leftOut: LeftOut): Promise<boolean> {
  if (commits.length === 0 || !leftOut) return false;
  if (leftOut === "uncommitted") return true;
  const files = await findNewVersions(git, commits).catch(ignoreExit(128));
  // A partial clone may lack what would have to be looked through.
  return !files || files.some(({ isNew, path }) => leftOut(path, isNew));
}

/** The files of which these commits bring a version along that neither HEAD has nor anything that a name leads to. */
async function findNewVersions(git: RunGit, commits: readonly string[]): Promise<{ path: string; isNew: boolean }[]> {
  const head = await git(["rev-parse", "--quiet", "--verify", "HEAD"]).catch(ignoreExit(1));
  // Somebody may have taken back the commit on which they stashed. It comes along all the same.
  const range = [...commits, "--not", ...TRAVELLING_REFERENCES, "HEAD", "--"];
  const others = await git(["rev-list", "--parents", "--ignore-missing", ...range]);
  if (!others) return [];
  // A stash's third parent has only what git didn't track. Compared with HEAD, each would name all files that HEAD has.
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

import { realpath } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { findEntry } from "../git/find-entry.ts";
import { inspectGit } from "../git/inspection-git.ts";
import { locateGitDir, readGitPointer } from "../git/locate-git-dir.ts";

/** Where the repository of a folder has its git directories. */
export interface Checkout {
  gitDir: string;
  /** The git directory that all worktrees share. Differs from `gitDir` in a linked worktree. */
  gitCommonDir: string;
  /** The commit of HEAD. Null without commits, and in a shallow clone, whose history may still get older commits. */
  wholeHistoryHead: string | null;
}

const QUESTIONS = [
  ...["--show-toplevel", "--git-dir", "--git-common-dir", "--is-shallow-repository"],
  ...["--revs-only", "HEAD"],
];

/** Null for a folder without a repository of its own. Throws, in words for people, if git can't use the repository. */
export async function findCheckout(folder: string): Promise<Checkout | null> {
  if (!findEntry(join(folder, ".git"))) return null;
  assertGitEnds(folder);
  const ask = (...questions: string[]) => inspectGit(folder, ["rev-parse", ...questions]);
  const answer = await ask(...QUESTIONS).catch(async (error) => {
    const isBare = (await ask("--is-bare-repository").catch(() => "")) === "true";
    throw isBare ? new Error("It has no files of its own. Choose one of its worktrees.") : error;
  });
  const lines = answer.split("\n");
  // A folder's name may itself hold line ends.
  const topLevel = lines.splice(0, folder.split("\n").length).join("\n");
  const [gitDir, gitCommonDir, isShallow, head = "", ...rest] = lines;
  if (resolve(topLevel) !== folder || !gitDir || !gitCommonDir || rest.length > 0) {
    throw new Error(`Git takes the folder for a part of ${topLevel}.`);
  }
  await assertOwnGitDir(folder);
  return {
    gitDir: resolve(folder, gitDir),
    gitCommonDir: resolve(folder, gitCommonDir),
    wholeHistoryHead: isShallow === "false" && head ? head : null,
  };
}

/** Throws for files that git might read for ever, such as devices. For missing files, git's own message says more. */
function assertGitEnds(folder: string): void {
  try {
    locateGitDir(folder);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
  }
}

/**
 * Throws if a folder isn't the checkout of its git directory. With a file or link, a hostile folder can name the git
 * directory of another repository. Git would accept it, and an id for this folder would go into the other repository's
 * settings.
 */
async function assertOwnGitDir(folder: string): Promise<void> {
  const { commonDir, gitDir } = locateGitDir(folder);
  const inPlace = join(await realpath(folder), ".git");
  if (gitDir !== inPlace && basename(gitDir) === ".git") {
    throw new Error(`Its Git files lie in ${gitDir}, and so belong to the folder around them.`);
  }
  if (commonDir === gitDir) return;
  // A linked worktree: its main checkout keeps a record of it.
  const recorded = dirname(resolve(gitDir, readGitPointer(join(gitDir, "gitdir"))));
  const place = await realpath(recorded).catch(() => null);
  const isListed = (await realpath(join(commonDir, "worktrees"))) === dirname(gitDir);
  if (isListed && place === dirname(inPlace)) return;
  throw new Error(
    place === null
      ? `This worktree of ${dirname(commonDir)} was moved. Run "git worktree repair" in it.`
      : `Its Git files belong to another worktree, ${place}.`,
  );
}

import { realpath } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { locateGitDir, readGitPointer } from "../git/locate-git-dir.ts";

/**
 * Whether a folder is the checkout of its git directory. A hostile one can borrow that of another folder by a file or
 * link; git would take it for a repository, and its id would then be written into the other one's settings.
 */
export async function hasOwnGitDir(folder: string): Promise<boolean> {
  try {
    const { commonDir, gitDir } = await locateGitDir(folder);
    const inPlace = join(await realpath(folder), ".git");
    // One of this name belongs to the folder around it.
    if (gitDir !== inPlace && basename(gitDir) === ".git") return false;
    if (commonDir === gitDir) return true;
    // A linked worktree: its main checkout keeps a record of it.
    const checkout = await readGitPointer(join(gitDir, "gitdir"));
    return (
      (await realpath(join(commonDir, "worktrees"))) === dirname(gitDir) &&
      (await realpath(dirname(resolve(gitDir, checkout)))) === dirname(inPlace)
    );
  } catch {
    return false;
  }
}

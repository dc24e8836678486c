import { lstat, realpath } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { readRegularFile } from "./read-regular-file.ts";

const MAX_POINTER_BYTES = 64 * 1024;

/**
 * Whether a folder is the checkout of its git directory. A hostile one can borrow that of another folder by a file or
 * link; git would take it for a repository, and its id would then be written into the other one's settings.
 */
export async function hasOwnGitDir(folder: string): Promise<boolean> {
  try {
    const gitDir = await locateGitDir(folder);
    const inPlace = join(await realpath(folder), ".git");
    // One of this name belongs to the folder around it.
    if (gitDir !== inPlace && basename(gitDir) === ".git") return false;

    const commonDir = await readPointer(join(gitDir, "commondir"));
    if (!commonDir) return true;
    // A linked worktree: its main checkout keeps a record of it.
    const checkout = await readPointer(join(gitDir, "gitdir"));
    return (
      (await realpath(resolve(gitDir, commonDir, "worktrees"))) === dirname(gitDir) &&
      (await realpath(dirname(resolve(gitDir, checkout)))) === dirname(inPlace)
    );
  } catch {
    return false;
  }
}

async function locateGitDir(folder: string): Promise<string> {
  const path = join(folder, ".git");
  const isFile = (await lstat(path)).isFile();
  return realpath(isFile ? resolve(folder, (await readPointer(path)).replace(/^gitdir: /, "")) : path);
}

async function readPointer(path: string): Promise<string> {
  return (await readRegularFile(path, MAX_POINTER_BYTES))?.replace(/(?<![\r\n])[\r\n]+$/, "") ?? "";
}

import { lstat, readFile, realpath } from "node:fs/promises";
import { join, resolve } from "node:path";

const MAX_POINTER_BYTES = 64 * 1024;

/** Where git keeps what it has of a folder's repository. Git would say the same, but takes a start for it. */
export interface GitDir {
  /** Holds what belongs to this checkout alone, as its index. */
  gitDir: string;
  /** Holds settings and history. Differs from `gitDir` in a linked worktree. */
  commonDir: string;
}

/** Fails for a folder without a repository of its own. */
export async function locateGitDir(folder: string): Promise<GitDir> {
  const path = join(folder, ".git");
  const isFile = (await lstat(path)).isFile();
  const pointer = isFile ? await readGitPointer(path) : "";
  const gitDir = await realpath(isFile ? resolve(folder, pointer.replace(/^gitdir: /, "")) : path);
  return { gitDir, commonDir: resolve(gitDir, await readGitPointer(join(gitDir, "commondir"))) };
}

/** The place that one of git's files names; empty without the file. Git itself would also follow a link, to anywhere. */
export async function readGitPointer(path: string): Promise<string> {
  const info = await lstat(path).catch(() => null);
  if (!info) return "";
  if (!info.isFile() || info.size > MAX_POINTER_BYTES) throw new Error(`Git can't have written this: ${path}`);
  return (await readFile(path, "utf8")).replace(/(?<![\r\n])[\r\n]+$/, "");
}

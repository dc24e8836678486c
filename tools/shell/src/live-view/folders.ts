/*
 * Lets the live page browse the client's disk: it lists one folder together with the way up to it,
 * and makes new folders. File system errors reach the caller, except while following links.
 */
import { mkdir, readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";

export interface Folder {
  path: string;
  /** The folders above this one, from the outermost on, and this one itself. */
  trail: { name: string; path: string }[];
  home: string;
  entries: { name: string; path: string; isFolder: boolean }[];
}

/** Lists a folder or, for a file, the folder that has it. Relative paths start at the home folder. */
export async function listFolder(path: string): Promise<Folder> {
  const home = homedir();
  // `~/a` leads into the home folder, while `~a` stays an ordinary name there.
  const wanted = resolve(home, path.replace(/^~(?=\/|$)/, home));
  const folder = (await stat(wanted)).isDirectory() ? wanted : dirname(wanted);
  const entries = await Promise.all(
    (await readdir(folder, { withFileTypes: true })).map(async (entry) => {
      const entryPath = join(folder, entry.name);
      const isFolder = entry.isSymbolicLink() ? await isFolderAt(entryPath) : entry.isDirectory();
      return { name: entry.name, path: entryPath, isFolder };
    }),
  );
  const order = new Intl.Collator(undefined, { numeric: true });
  entries.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || order.compare(a.name, b.name));
  return { path: folder, trail: trailOf(folder), home, entries };
}

export async function createFolder(parent: string, name: string): Promise<string> {
  // `a/b` differs from its `basename`, but `..` doesn't, so it needs its own check.
  if (!name.trim() || basename(name) !== name || name === "..") throw new Error("That can't be the name of a folder.");
  const path = join(parent, name);
  await mkdir(path);
  return path;
}

function trailOf(path: string): Folder["trail"] {
  const parent = dirname(path);
  // The root is its own `dirname`, which ends the recursion. Its `basename` is empty, so its path
  // serves as its name.
  return [...(parent === path ? [] : trailOf(parent)), { name: basename(path) || path, path }];
}

/**
 * `stat` follows links, which directory entries don't. A broken link counts as a file instead of
 * failing the whole list.
 */
async function isFolderAt(path: string): Promise<boolean> {
  try {
    return (await stat(path)).isDirectory();
  } catch {
    return false;
  }
}

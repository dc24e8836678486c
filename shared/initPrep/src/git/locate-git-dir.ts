import { lstatSync, readFileSync, realpathSync, statSync } from "node:fs";
import { basename, isAbsolute, join } from "node:path";
import { findEntry } from "./find-entry.ts";

const MAX_POINTER_BYTES = 64 * 1024;

/** Where git keeps its data of a folder's repository. Finding it here avoids starting git. */
export interface GitDir {
  /** Holds what belongs to this checkout alone, such as its index. */
  gitDir: string;
  /** Holds settings and history. Differs from `gitDir` in a linked worktree. */
  commonDir: string;
}

/**
 * Fails for a folder without a repository of its own. Synchronous, since many steps call it, and waiting for these
 * small reads would take far longer than the reads themselves.
 */
export function locateGitDir(folder: string): GitDir {
  const path = join(folder, ".git");
  const isFile = lstatSync(path).isFile();
  const pointer = isFile ? readGitPointer(path) : "";
  const gitDir = follow(folder, isFile ? pointer.replace(/^gitdir: /, "") : ".git");
  const commonDir = follow(gitDir, readGitPointer(join(gitDir, "commondir")));
  for (const each of new Set([gitDir, commonDir])) assertReadable(each);
  return { gitDir, commonDir };
}

/** Git reads these files at nearly every start. */
const READ = ["HEAD", "index", "config", "config.worktree"];
/** Git reads these, too, and its errors quote lines that it can't parse. */
const QUOTED = [
  ...["packed-refs", "shallow", "objects/info/alternates"],
  ...["info/attributes", "info/grafts", "info/sparse-checkout"],
];

/** Refuses pipes and devices, which git might read for ever, and links to files that it could quote, such as keys. */
function assertReadable(gitDir: string): void {
  for (const name of [...READ, ...QUOTED]) {
    const path = join(gitDir, name);
    const type = statSync(path, { throwIfNoEntry: false });
    if (!type) continue;
    // Some links are fine: tools that manage many repositories link to the same file in another git directory, and
    // people link "info/attributes" to their ".gitattributes".
    const isOther = QUOTED.includes(name) && !realpathSync.native(path).endsWith(basename(name));
    if (isOther || !(type.isFile() || type.isDirectory())) throw new Error(`Git can't have written this: ${path}`);
  }
}

/** The settings file of this checkout alone. Git reads a linked worktree's only with `extensions.worktreeConfig`. */
export function resolveCheckoutConfig({ commonDir, gitDir }: GitDir): string {
  return join(gitDir, commonDir === gitDir ? "config" : "config.worktree");
}

/** Where a path leads from a folder. After a link, ".." leads elsewhere than `resolve` would say. */
function follow(from: string, path: string): string {
  const folder = realpathSync.native(isAbsolute(path) ? path : `${from}/${path}`);
  // A link may lead to a file that names yet another folder, which git would use.
  if (!statSync(folder).isDirectory()) throw new Error(`Git can't have its files here: ${folder}`);
  return folder;
}

/** The path that one of git's files names; empty without the file. Refuses a link, which git would follow anywhere. */
export function readGitPointer(path: string): string {
  const info = findEntry(path);
  if (!info) return "";
  if (!info.isFile() || info.size > MAX_POINTER_BYTES) throw new Error(`Git can't have written this: ${path}`);
  const text = readFileSync(path, "utf8");
  if (text.includes("\ufffd")) throw new Error(`This names a place that isn't Unicode: ${path}`);
  return text.replace(/(?<![\r\n])[\r\n]+$/, "");
}

import { lstatSync, readFileSync, realpathSync, statSync } from "node:fs";
import { basename, isAbsolute, join } from "node:path";
import { findEntry } from "./find-entry.ts";

const MAX_POINTER_BYTES = 64 * 1024;

/** Where git keeps what it has of a folder's repository. Git would say the same, but takes a start for it. */
export interface GitDir {
  /** Holds what belongs to this checkout alone, as its index. */
  gitDir: string;
  /** Holds settings and history. Differs from `gitDir` in a linked worktree. */
  commonDir: string;
}

/**
 * Fails for a folder without a repository of its own. Many steps ask for it, and waiting for each of these small looks would
 * take far longer than they do.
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
/** These, too, and it quotes a line that makes no sense to it. */
const QUOTED = [
  ...["packed-refs", "shallow", "objects/info/alternates"],
  ...["info/attributes", "info/grafts", "info/sparse-checkout"],
];

/** Refuses a pipe or device, which git might read for ever, and a link to what it mustn't quote, such as the person's key. */
function assertReadable(gitDir: string): void {
  for (const name of [...READ, ...QUOTED]) {
    const path = join(gitDir, name);
    const type = statSync(path, { throwIfNoEntry: false });
    if (!type) continue;
    // Tools for many repositories have links to the same file of another git directory, and people to their ".gitattributes".
    const isOther = QUOTED.includes(name) && !realpathSync.native(path).endsWith(basename(name));
    if (isOther || !(type.isFile() || type.isDirectory())) throw new Error(`Git can't have written this: ${path}`);
  }
}

/** Holds settings of this checkout alone: its worktrees share those of a repository, and git may not look into theirs. */
export function resolveCheckoutConfig({ commonDir, gitDir }: GitDir): string {
  return join(gitDir, commonDir === gitDir ? "config" : "config.worktree");
}

/** Where a path leads from a folder. Behind a link, ".." isn't what it is for `resolve`. */
function follow(from: string, path: string): string {
  const folder = realpathSync.native(isAbsolute(path) ? path : `${from}/${path}`);
  // Git would go on from a link to a file that names another place.
  if (!statSync(folder).isDirectory()) throw new Error(`Git can't have its files here: ${folder}`);
  return folder;
}

/** The place that one of git's files names; empty without the file. Git itself would also follow a link, to anywhere. */
export function readGitPointer(path: string): string {
  const info = findEntry(path);
  if (!info) return "";
  if (!info.isFile() || info.size > MAX_POINTER_BYTES) throw new Error(`Git can't have written this: ${path}`);
  const text = readFileSync(path, "utf8");
  if (text.includes("\ufffd")) throw new Error(`This names a place that isn't Unicode: ${path}`);
  return text.replace(/(?<![\r\n])[\r\n]+$/, "");
}

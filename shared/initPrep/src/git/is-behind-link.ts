import { dirname, join } from "node:path";
import { findEntry } from "./find-entry.ts";

/** Whether a folder on the way to this path is a link. It may lead anywhere, and git treats the file as missing. */
export function isBehindLink(repoRoot: string, path: string): boolean {
  const folder = dirname(path);
  if (folder === ".") return false;
  return findEntry(join(repoRoot, folder))?.isSymbolicLink() || isBehindLink(repoRoot, folder);
}

import { dirname, join } from "node:path";
import { findEntry } from "./find-entry.ts";

/** Whether a link stands on the way to what git has at this path. Git takes that for missing; behind the link may lie anything. */
export function isBehindLink(repoRoot: string, path: string): boolean {
  const folder = dirname(path);
  if (folder === ".") return false;
  return findEntry(join(repoRoot, folder))?.isSymbolicLink() || isBehindLink(repoRoot, folder);
}

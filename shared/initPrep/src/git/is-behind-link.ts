import { lstatSync } from "node:fs";
import { dirname, join } from "node:path";

/** Whether a link stands on the way to what git has at this path. Git takes that for missing; behind the link may lie anything. */
export function isBehindLink(repoRoot: string, path: string): boolean {
  const folder = dirname(path);
  if (folder === ".") return false;
  const entry = lstatSync(join(repoRoot, folder), { throwIfNoEntry: false });
  return entry?.isSymbolicLink() || isBehindLink(repoRoot, folder);
}

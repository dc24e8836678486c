import { readFileSync } from "node:fs";
import { join } from "node:path";
import { isFile } from "./is-file.ts";
import { locateGitDir } from "./locate-git-dir.ts";

/**
 * Whether a repository's own settings may hold what the pattern finds in their text, or lead to other files. Git knows for
 * sure, but takes a start for it, and few repositories have any such setting.
 */
export function maySettingsHold(repoRoot: string, pattern: RegExp): boolean {
  const { commonDir, gitDir } = locateGitDir(repoRoot);
  for (const path of [join(commonDir, "config"), join(gitDir, "config.worktree")]) {
    if (!isFile(path)) continue;
    const text = readFileSync(path, "latin1");
    if (/\[include/i.test(text) || pattern.test(text)) return true;
  }
  return false;
}

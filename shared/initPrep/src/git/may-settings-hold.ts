import { readFileSync } from "node:fs";
import { join } from "node:path";
import { isFile } from "./is-file.ts";
import { locateGitDir } from "./locate-git-dir.ts";

/**
 * Whether the text of a repository's own settings matches the pattern, or includes other files, which may match. Avoids
 * starting git to read the settings: few repositories have any that matches.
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

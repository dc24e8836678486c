import { readdir, readlink } from "node:fs/promises";
import { join } from "node:path";
import { locateGitDir } from "./locate-git-dir.ts";

/** Lead to commits, each a file or a folder of a git directory. */
const STARTS = ["HEAD", "logs", "packed-refs", "refs", "reftable", "worktrees"];

/**
 * A repository may borrow the objects of others. Git has all that the person keeps there once a link in place of a branch
 * leads to a branch of theirs, whose commits nobody else could name.
 */
export async function assertOwnHistory(repoRoot: string): Promise<void> {
  const { commonDir } = await locateGitDir(repoRoot);
  const entries = await readdir(commonDir, { withFileTypes: true });
  const starts = entries.filter(({ name }) => STARTS.includes(name));
  const below = starts
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => readdir(join(commonDir, name), { recursive: true, withFileTypes: true }));
  for (const entry of [...starts, ...(await Promise.all(below)).flat()]) {
    if (!entry.isSymbolicLink()) continue;
    const path = join(entry.parentPath, entry.name);
    // So git itself once wrote down that a name stands for another.
    const target = await readlink(path);
    if (target.startsWith("refs/") && !target.includes("..")) continue;
    throw new Error(`The repository takes its history from elsewhere, by a link: ${path}. Clone the repository again.`);
  }
}

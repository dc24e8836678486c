import { readdir, readlink, realpath } from "node:fs/promises";
import { join } from "node:path";
import { locateGitDir } from "../git/locate-git-dir.ts";
import { isInFolder } from "../plan/setup-artifact-source.ts";

/** Lead to commits, each a file or a folder of a git directory. */
const STARTS = ["HEAD", "logs", "packed-refs", "refs", "reftable", "worktrees"];

/**
 * A repository may borrow the objects of others. Git has all that the person keeps there once a link in place of a branch
 * leads to a branch of theirs, whose commits nobody else could name.
 */
export async function assertOwnHistory({ projectRoot, repoRoot }: Record<"projectRoot" | "repoRoot", string>) {
  const { commonDir } = locateGitDir(repoRoot);
  const projectFolder = await realpath(projectRoot);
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
    // Tools for many repositories keep all their histories in one folder.
    if (isInFolder(projectFolder, await realpath(path).catch(() => target))) continue;
    throw new Error(`The repository takes its history from elsewhere, by a link: ${path}. Clone the repository again.`);
  }
}

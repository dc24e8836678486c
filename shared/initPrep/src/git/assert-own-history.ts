import { readdir, readlink, realpath } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { readStorageSettings } from "./read-storage-settings.ts";

/** Lead to commits or files, each a file or a folder of a git directory. */
const STARTS = ["HEAD", "index", "logs", "packed-refs", "refs", "reftable", "worktrees"];

/**
 * A repository may borrow the objects of others. Git has all that the person keeps there once a link in place of a branch
 * leads to a branch of theirs, whose commits nobody else could name.
 */
export async function assertOwnHistory({
  folder,
  gitDir,
  original = gitDir,
}: {
  /** Links may lead to anywhere in it. */
  folder: string;
  gitDir: string;
  /** What the person knows, where `gitDir` is a copy. */
  original?: string;
}): Promise<void> {
  const ownFolder = await realpath(folder);
  const entries = await readdir(gitDir, { withFileTypes: true });
  const starts = entries.filter(({ name }) => STARTS.includes(name));
  const below = starts
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => readdir(join(gitDir, name), { recursive: true, withFileTypes: true }));
  for (const entry of [...starts, ...(await Promise.all(below)).flat()]) {
    const path = join(entry.parentPath, entry.name);
    // Git would read it for ever.
    if (entry.isFIFO()) throw new Error(`Git can't have written this: ${path}`);
    if (!entry.isSymbolicLink()) continue;
    // So git itself once wrote down that a name stands for another.
    const target = await readlink(path);
    if (target.startsWith("refs/") && !target.includes("..")) continue;
    // Tools for many repositories keep all their histories in one folder.
    if ((await realpath(path).catch(() => target)).startsWith(ownFolder + sep)) continue;
    const place = join(original, relative(gitDir, path));
    throw new Error(
      `The repository takes its history from elsewhere, by a link: ${place}. Clone the repository again.`,
    );
  }
  await readStorageSettings(gitDir);
}

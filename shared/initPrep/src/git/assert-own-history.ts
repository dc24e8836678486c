import { readdir, readlink, realpath } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { readStorageSettings } from "./read-storage-settings.ts";

/** The files and folders of a git directory that lead to commits or files. */
const STARTS = ["HEAD", "index", "logs", "packed-refs", "refs", "reftable", "worktrees"];

/**
 * Fails if a branch or the like is a symlink that leads out of the folder. Through `objects/info/alternates`, a
 * repository from somebody else can use the objects of the person's other repositories. Its author can't name commits
 * there without knowing their ids, but a symlink to a branch there would bring that branch's whole history along.
 */
export async function assertOwnHistory({
  folder,
  gitDir,
  original = gitDir,
}: {
  /** Links may lead anywhere inside this folder, but not out of it. */
  folder: string;
  gitDir: string;
  /** The git directory to name in an error, if `gitDir` is a copy. */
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
    // Git would read a pipe for ever.
    if (entry.isFIFO()) throw new Error(`Git can't have written this: ${path}`);
    if (!entry.isSymbolicLink()) continue;
    // Git itself used to write symbolic references as links.
    const target = await readlink(path);
    if (target.startsWith("refs/") && !target.includes("..")) continue;
    // Links inside the folder are fine: tools for many repositories keep all histories in one place, and link to it.
    if ((await realpath(path).catch(() => target)).startsWith(ownFolder + sep)) continue;
    const place = join(original, relative(gitDir, path));
    throw new Error(
      `The repository takes its history from elsewhere, by a link: ${place}. Clone the repository again.`,
    );
  }
  await readStorageSettings(gitDir);
}

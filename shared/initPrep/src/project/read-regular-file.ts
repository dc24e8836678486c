import { lstat, readFile } from "node:fs/promises";

/**
 * A file of a folder that nobody vouches for. Null without one that is ours to read, for links, and for pipes, which never end.
 * Fails when it can't be read at the moment, as when too many files are open: taken for a missing one, it would be written over.
 */
export async function readRegularFile(path: string, maxBytes: number): Promise<string | null> {
  try {
    const info = await lstat(path);
    return info.isFile() && info.size <= maxBytes ? await readFile(path, "utf8") : null;
  } catch (error) {
    if (["EACCES", "ENOENT", "ENOTDIR"].includes((error as NodeJS.ErrnoException).code ?? "")) return null;
    throw error;
  }
}

import { lstat, readFile } from "node:fs/promises";

/**
 * Reads a file in an untrusted folder. Null if it is missing, unreadable, too large, a link, or a pipe, which may never
 * end. Throws for temporary errors, such as too many open files: if it counted as missing, it would be overwritten.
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

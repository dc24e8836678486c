import { lstat, readFile } from "node:fs/promises";

/** A file of a folder that nobody vouches for. Null for links, for pipes, which never end, and for what can't be read. */
export async function readRegularFile(path: string, maxBytes: number): Promise<string | null> {
  try {
    const info = await lstat(path);
    return info.isFile() && info.size <= maxBytes ? await readFile(path, "utf8") : null;
  } catch {
    return null;
  }
}

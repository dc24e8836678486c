import { open, readdir } from "node:fs/promises";
import { join } from "node:path";

/**
 * Flushes all files below a folder to the disk. Call it before moving the folder into place: otherwise, a power failure
 * can leave empty files there, which would count as complete.
 */
export async function flushFiles(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    await using file = await open(join(entry.parentPath, entry.name));
    await file.sync();
  }
}

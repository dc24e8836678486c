import { open, readdir } from "node:fs/promises";
import { join } from "node:path";

/**
 * Waits until the disk has all files below a folder. For one that then appears as a whole: else a power failure can leave
 * it with empty files, which would pass for sound ones for ever.
 */
export async function flushFiles(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    await using file = await open(join(entry.parentPath, entry.name));
    await file.sync();
  }
}

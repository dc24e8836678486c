import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";
import { mapInParallel } from "../project/map-in-parallel.ts";

/** The bytes of everything at or below a path. A link counts for itself. */
export async function directorySize(path: string): Promise<number> {
  const info = await lstat(path);
  if (!info.isDirectory()) return info.size;

  const folders = [path];
  let sizeBytes = 0;
  // Grows on the way.
  for (const folder of folders) {
    const entries = await readdir(folder, { withFileTypes: true });
    const files = entries.filter((entry) => !entry.isDirectory());
    const sizes = await mapInParallel(files, async ({ name }) => (await lstat(join(folder, name))).size);
    for (const size of sizes) sizeBytes += size;
    for (const entry of entries) if (entry.isDirectory()) folders.push(join(folder, entry.name));
  }
  return sizeBytes;
}

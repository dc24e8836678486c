import { lstatSync, readdirSync } from "node:fs";
import { join } from "node:path";

/** The bytes of everything at or below a path, without following links. For big folders, call it in a worker. */
export function directorySize(path: string): number {
  const info = lstatSync(path);
  if (!info.isDirectory()) return info.size;

  const folders = [path];
  let sizeBytes = 0;
  // The list grows during the loop.
  for (const folder of folders) {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      const entryPath = join(folder, entry.name);
      if (entry.isDirectory()) folders.push(entryPath);
      else sizeBytes += lstatSync(entryPath).size;
    }
  }
  return sizeBytes;
}

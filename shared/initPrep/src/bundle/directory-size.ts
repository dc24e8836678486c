import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";

/** The bytes of everything at or below a path. A link counts for itself. */
export async function directorySize(path: string): Promise<number> {
  const waiting = [path];
  let sizeBytes = 0;
  for (let next = waiting.pop(); next !== undefined; next = waiting.pop()) {
    const info = await lstat(next);
    if (!info.isDirectory()) sizeBytes += info.size;
    else for (const name of await readdir(next)) waiting.push(join(next, name));
  }
  return sizeBytes;
}

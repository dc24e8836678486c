import { randomUUID } from "node:crypto";
import { chmod, mkdir, readFile, rename, writeFile } from "node:fs/promises";
import { dirname } from "node:path";

/** Replaces a file in one step: whoever reads it sees the old or the new content in full. Only its owner can. */
export async function writePrivateFile(path: string, body: string | Uint8Array): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  const temporaryPath = `${path}.tmp-${randomUUID()}`;
  // Without the flush, a power failure after the rename can leave an empty file.
  await writeFile(temporaryPath, body, { mode: 0o600, flush: true });
  await rename(temporaryPath, path);
  // Some file systems know no Unix modes.
  await chmod(path, 0o600).catch(() => {});
}

export async function readFileIfPresent(path: string): Promise<Buffer | null> {
  try {
    return await readFile(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw error;
  }
}

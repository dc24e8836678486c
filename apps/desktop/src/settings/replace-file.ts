import { randomBytes } from "node:crypto";
import { mkdir, open, realpath, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";

export interface ReplaceFileOptions {
  mode?: number;
  folderMode?: number;
  /** Runs when the new text is safely on disk, just before it takes the place of `target`. */
  beforeReplace?: (target: string) => Promise<void>;
}

/** Whoever reads the file, and whenever this process ends, finds the old text or the new one, never a part of either. */
export async function replaceFile(path: string, text: string, options: ReplaceFileOptions = {}): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: options.folderMode });
  // Someone who keeps the file elsewhere and links to it wants the link to stay.
  const target = await realpath(path).catch(() => path);
  const temporary = nameBeside(target, "tmp");
  try {
    const file = await open(temporary, "wx", options.mode);
    try {
      await file.writeFile(text);
      await file.sync();
    } finally {
      await file.close();
    }
    await options.beforeReplace?.(target);
    await rename(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

/** A name in the same folder that no other process or run has used. */
export function nameBeside(path: string, label: "tmp" | "corrupt"): string {
  return `${path}.${label}-${process.pid}-${Date.now()}-${randomBytes(6).toString("hex")}`;
}

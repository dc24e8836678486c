import { chmod, mkdir, open, readFile } from "node:fs/promises";
import { type ReplaceFileOptions, replaceFile } from "./replace-file.ts";

/** How files with secrets or account state are kept: for their owner alone. */
export const PRIVATE_FILE = { mode: 0o600, folderMode: 0o700 };

/** Creates a folder that only its owner can open, or removes others' access to one that exists. */
export async function ensurePrivateFolder(path: string): Promise<string> {
  await mkdir(path, { recursive: true, mode: PRIVATE_FILE.folderMode });
  await chmod(path, PRIVATE_FILE.folderMode).catch(() => {});
  return path;
}

/** Replaces a file as a whole; only its owner can read it. */
export function writePrivateFile(
  path: string,
  content: string | Uint8Array,
  options: Pick<ReplaceFileOptions, "beforeReplace"> = {},
): Promise<void> {
  return replaceFile(path, content, { ...PRIVATE_FILE, ...options });
}

/** Replaces a file. On a full disk, it overwrites the old one in place, if the new content isn't longer. */
export async function writeEvenOnFullDisk(path: string, content: string | Uint8Array): Promise<void> {
  try {
    await writePrivateFile(path, content);
  } catch (error) {
    const isWritten = await overwrite(path, Buffer.from(content)).catch(() => false);
    if (!isWritten) throw error;
  }
}

/** Returns false if the content is longer than the file: writing it could end halfway. */
async function overwrite(path: string, content: Buffer): Promise<boolean> {
  await using file = await open(path, "r+");
  if ((await file.stat()).size < content.length) return false;
  await file.writeFile(content);
  await file.truncate(content.length);
  await file.sync();
  return true;
}

/** Writes a file for `readJsonRecord`. */
export function writeJsonFile(
  path: string,
  value: unknown,
  options?: Pick<ReplaceFileOptions, "beforeReplace">,
): Promise<void> {
  return writePrivateFile(path, `${JSON.stringify(value, null, 2)}\n`, options);
}

/** Like `writeJsonFile`, but without a final line break, for the files about accounts and their Git hosts. */
export function writeJsonAtomic(path: string, value: unknown): Promise<void> {
  return writePrivateFile(path, JSON.stringify(value, null, 2));
}

export async function readFileIfPresent(path: string): Promise<Buffer | null> {
  try {
    return await readFile(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw error;
  }
}

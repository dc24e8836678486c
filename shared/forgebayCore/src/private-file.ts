import { chmod, mkdir, open, readFile } from "node:fs/promises";
import { type ReplaceFileOptions, replaceFile } from "./replace-file.ts";

/** How files with secrets or account state are kept: for their owner alone. */
export const PRIVATE_FILE = { mode: 0o600, folderMode: 0o700 };

/** Creates a folder for its owner alone, and closes one that others could open. */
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

/** Replaces a file. A full disk has no room for a second one: there, content that isn't longer takes the place of the old. */
export async function writeEvenOnFullDisk(path: string, content: string | Uint8Array): Promise<void> {
  try {
    await writePrivateFile(path, content);
  } catch (error) {
    const isWritten = await overwrite(path, Buffer.from(content)).catch(() => false);
    if (!isWritten) throw error;
  }
}

/** False for what needs more room than the file has: it could end halfway. */
async function overwrite(path: string, content: Buffer): Promise<boolean> {
  await using file = await open(path, "r+");
  if ((await file.stat()).size < content.length) return false;
  await file.writeFile(content);
  await file.truncate(content.length);
  await file.sync();
  return true;
}

/** `readJsonRecord` reads it. */
export function writeJsonFile(
  path: string,
  value: unknown,
  options?: Pick<ReplaceFileOptions, "beforeReplace">,
): Promise<void> {
  return writePrivateFile(path, `${JSON.stringify(value, null, 2)}\n`, options);
}

/** The same for the accounts' own files, which end without a line break. */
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

import { chmodSync, lstatSync, mkdirSync } from "node:fs";
import { chmod, mkdir, readFile, rm } from "node:fs/promises";
import { CodedError } from "./coded-error.ts";
import { type ReplaceFileOptions, replaceFile } from "./replace-file.ts";

/** How files with secrets or account state are kept: for their owner alone. */
export const PRIVATE_FILE = { mode: 0o600, folderMode: 0o700 };

/** Creates a folder for its owner alone, and closes one that others could open. */
export async function ensurePrivateFolder(path: string): Promise<string> {
  await mkdir(path, { recursive: true, mode: PRIVATE_FILE.folderMode });
  await chmod(path, PRIVATE_FILE.folderMode).catch(() => {});
  return path;
}

/**
 * False where nothing is or nobody gets, and for what someone else has put there, a link too: everyone may write where
 * temporary files go.
 */
export function isOwnFolder(path: string, owner = process.getuid?.()): boolean {
  try {
    const folder = lstatSync(path);
    return folder.isDirectory() && folder.uid === (owner ?? folder.uid);
  } catch {
    return false;
  }
}

/**
 * Makes a folder where only this user can write. Others get through, as what root runs as somebody else has to. Never fails:
 * whoever then writes there is told.
 */
export function prepareOwnFolder(path: string): string {
  try {
    mkdirSync(path, { recursive: true });
    chmodSync(path, 0o711);
  } catch {
    // The disk may be full.
  }
  return path;
}

export const FOREIGN_FOLDER_CODE = "FOREIGN_FOLDER";

export async function requireOwnFolder(path: string): Promise<void> {
  if (!isOwnFolder(path)) throw new CodedError(`${path} belongs to another user.`, FOREIGN_FOLDER_CODE);
}

/** Leaves what isn't ours: its owner could lead away into our files while it is being emptied. */
export async function removeOwnFolder(path: string): Promise<void> {
  if (isOwnFolder(path)) await rm(path, { recursive: true, force: true });
}

/** Replaces a file as a whole; only its owner can read it. */
export function writePrivateFile(
  path: string,
  content: string | Uint8Array,
  options: Pick<ReplaceFileOptions, "beforeReplace"> = {},
): Promise<void> {
  return replaceFile(path, content, { ...PRIVATE_FILE, ...options });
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

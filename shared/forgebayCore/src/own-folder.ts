import { chmodSync, lstatSync, mkdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { CodedError } from "./coded-error.ts";

/**
 * Whether a folder belongs to this user. False for a missing or unreachable one, for links and for another user's. In
 * the system's temporary folder, other users may have created the path first.
 */
export function isOwnFolder(path: string, owner = process.getuid?.()): boolean {
  try {
    const folder = lstatSync(path);
    return folder.isDirectory() && folder.uid === (owner ?? folder.uid);
  } catch {
    return false;
  }
}

/** Whether the path is taken by anything but this user's own folder. Also true if the path can't be read. */
export function isForeignPlace(path: string, owner?: number): boolean {
  if (isOwnFolder(path, owner)) return false;
  try {
    return !!lstatSync(path, { throwIfNoEntry: false });
  } catch {
    return true;
  }
}

/**
 * Makes a folder where only this user can write. Others can pass through it, since root may run programs as another
 * user. Never fails: if the folder can't be made, writing there fails.
 */
export function prepareOwnFolder(path: string): string {
  try {
    mkdirSync(path, { recursive: true });
    chmodSync(path, 0o711);
  } catch {
    // A failure, such as a full disk, shows when something is written there.
  }
  return path;
}

export const FOREIGN_FOLDER_CODE = "FOREIGN_FOLDER";

export async function requireOwnFolder(path: string): Promise<void> {
  if (!isOwnFolder(path)) throw new CodedError(`${path} belongs to another user.`, FOREIGN_FOLDER_CODE);
}

/** Doesn't touch another user's folder: its owner could put links to our files into it while it is being emptied. */
export async function removeOwnFolder(path: string): Promise<void> {
  if (isOwnFolder(path)) await rm(path, { recursive: true, force: true });
}

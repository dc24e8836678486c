import { chmodSync, lstatSync, mkdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { CodedError } from "./coded-error.ts";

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

/** Whether somebody else has put something there, or may have: it can't be seen. */
export function isForeignPlace(path: string, owner?: number): boolean {
  if (isOwnFolder(path, owner)) return false;
  try {
    return !!lstatSync(path, { throwIfNoEntry: false });
  } catch {
    return true;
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

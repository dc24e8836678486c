import type { Stats } from "node:fs";
import { readFile, stat } from "node:fs/promises";

const MISSING = ["ENOENT", "ENOTDIR"];
/** Errors for paths where no file can exist, such as a secret that only looks like a path. */
const IMPOSSIBLE = ["ELOOP", "ENAMETOOLONG", "ERR_INVALID_ARG_VALUE"];

/** Returns null if the file doesn't exist, and for pipes, which would keep their reader waiting for ever. */
export async function readFileIfExists(path: string): Promise<Buffer | null> {
  try {
    const info = await stat(path);
    return info.isFile() || info.isDirectory() ? await readFile(path) : null;
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

/** Follows symlinks. */
export async function statIfExists(path: string): Promise<Stats | null> {
  try {
    return await stat(path);
  } catch (error) {
    if (isMissing(error) || IMPOSSIBLE.includes(readCode(error))) return null;
    throw error;
  }
}

export function isMissing(error: unknown): boolean {
  return MISSING.includes(readCode(error));
}

function readCode(error: unknown): string {
  return (error as NodeJS.ErrnoException).code ?? "";
}

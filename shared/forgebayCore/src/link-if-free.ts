import { link } from "node:fs/promises";

/** Creates a hard link to a file, unless the name is taken. Returns whether it did. */
export async function linkIfFree(path: string, name: string): Promise<boolean> {
  try {
    await link(path, name);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  }
}

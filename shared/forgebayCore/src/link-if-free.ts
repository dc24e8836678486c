import { link } from "node:fs/promises";

/** Gives a file a second name, unless something has that name already; answers whether it did. */
export async function linkIfFree(path: string, name: string): Promise<boolean> {
  try {
    await link(path, name);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  }
}

import { lstatSync, type Stats } from "node:fs";

/** What lies at a path, without following a link. Undefined also where a folder on the way has become a file. */
export function findEntry(path: string): Stats | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOTDIR") return undefined;
    throw error;
  }
}

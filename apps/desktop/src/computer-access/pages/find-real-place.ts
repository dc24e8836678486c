import { homedir } from "node:os";
import { resolve } from "node:path";

/** The real path of the item to copy, or null if that is the path that the agent wrote. */
export function findRealPlace(path: string, realPath: string): string | null {
  const written = path === "~" || path.startsWith("~/") ? homedir() + path.slice(1) : path;
  return resolve(written) === realPath ? null : realPath;
}

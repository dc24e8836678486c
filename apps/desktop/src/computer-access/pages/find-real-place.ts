import { homedir } from "node:os";
import { resolve } from "node:path";

/** Where a copy really comes from, when the path that the agent wrote only leads there. */
export function findRealPlace(path: string, realPath: string): string | null {
  const written = path === "~" || path.startsWith("~/") ? homedir() + path.slice(1) : path;
  return resolve(written) === realPath ? null : realPath;
}

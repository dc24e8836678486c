import { resolve } from "node:path";

/** Where a command runs: in the home folder, or from there. */
export function resolveCommandFolder(folder: string | null, home: string): string {
  if (folder === null || folder === "~") return home;
  return resolve(home, folder.startsWith("~/") ? `./${folder.slice(2)}` : folder);
}

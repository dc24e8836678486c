import { resolve } from "node:path";

/** The folder in which a command runs. Relative paths start at the home folder, which is also the default. */
export function resolveCommandFolder(folder: string | null, home: string): string {
  if (folder === null || folder === "~") return home;
  return resolve(home, folder.startsWith("~/") ? `./${folder.slice(2)}` : folder);
}

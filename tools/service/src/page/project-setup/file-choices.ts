/**
 * The person's decisions on which files and folders travel, by path: new ones, and tracked files whose changes git is
 * told to ignore. A folder's path ends with "/".
 */
export type FileChoices = Readonly<Record<string, boolean>>;

/** The paths that don't travel: the defaults, changed by the person's choices. A folder's path covers all in it. */
export function excludeFiles(defaults: readonly string[], choices: FileChoices): Set<string> {
  const excluded = new Set(defaults);
  for (const [path, travels] of Object.entries(choices)) {
    if (travels) excluded.delete(path);
    else excluded.add(path);
  }
  return excluded;
}

/** Whether the path lies in a folder that doesn't travel. Then it doesn't, either, whatever was chosen for it. */
export function liesInExcluded(path: string, excluded: ReadonlySet<string>): boolean {
  for (let end = path.indexOf("/"); end >= 0 && end < path.length - 1; end = path.indexOf("/", end + 1)) {
    if (excluded.has(path.slice(0, end + 1))) return true;
  }
  return false;
}

/** The path of a file or folder in the form in which the client lists excluded ones. */
export function toChoicePath({ kind, path }: { kind: "directory" | "file"; path: string }): string {
  // Add the slash before trimming, as a folder's name may end with a space.
  const text = kind === "directory" ? `${path}/` : path;
  const names = text.trim().replaceAll("\\", "/").split("/").filter(Boolean);
  return names.join("/") + (kind === "directory" ? "/" : "");
}

/** New and hidden files and folders of which the person decided whether they travel. A folder's path ends with "/". */
export type FileChoices = Readonly<Record<string, boolean>>;

/** Gives the paths that stay here, out of those that do so by default. A folder keeps all that lies in it. */
export function excludeFiles(defaults: readonly string[], choices: FileChoices): Set<string> {
  const excluded = new Set(defaults);
  for (const [path, travels] of Object.entries(choices)) {
    if (travels) excluded.delete(path);
    else excluded.add(path);
  }
  return excluded;
}

/** Whether a folder around it stays here, and so the file or folder itself whatever was chosen for it. */
export function liesInExcluded(path: string, excluded: ReadonlySet<string>): boolean {
  for (let end = path.indexOf("/"); end >= 0 && end < path.length - 1; end = path.indexOf("/", end + 1)) {
    if (excluded.has(path.slice(0, end + 1))) return true;
  }
  return false;
}

/** As the client keeps the path of a node in the tree of files. */
export function toChoicePath({ kind, path }: { kind: "directory" | "file"; path: string }): string {
  // The slash comes first: a folder's name may end with a blank.
  const text = kind === "directory" ? `${path}/` : path;
  const names = text.trim().replaceAll("\\", "/").split("/").filter(Boolean);
  return names.join("/") + (kind === "directory" ? "/" : "");
}

import { join } from "node:path";
import { findEntry } from "../git/find-entry.ts";
import { isBehindLink } from "../git/is-behind-link.ts";
import { readSubmoduleNames } from "../git/list-submodules.ts";
import { readIndexFacts } from "../git/read-index-facts.ts";

/** A folder with an index of its own, whose files a repository brings along. Plain data. */
export interface WorkingFolder {
  folder: string;
  /** Goes before its paths, which then begin at the repository's root. Empty for the repository itself. */
  prefix: string;
  /** What a machine gets of its history. Of a plain folder, none: somebody has added it without a name for the submodule. */
  kind: "repository" | "submodule" | "plain";
}

/** The repository's own folder first, then its submodules at any depth. */
export async function listWorkingFolders(
  repoRoot: string,
  kind: WorkingFolder["kind"] = "repository",
): Promise<WorkingFolder[]> {
  const folders: WorkingFolder[] = [{ folder: repoRoot, prefix: "", kind }];
  // Grows on the way.
  for (const parent of folders) {
    const { submodules } = await readIndexFacts(parent.folder);
    const present = submodules.filter(
      (path) => findEntry(join(parent.folder, path, ".git")) && !isBehindLink(parent.folder, `${path}/.git`),
    );
    const hasNames = present.length > 0 && parent.kind !== "plain";
    const names = hasNames ? await readSubmoduleNames(parent.folder) : null;
    for (const path of present) {
      folders.push({
        folder: join(parent.folder, path),
        prefix: `${parent.prefix}${path}/`,
        kind: names?.has(path) ? "submodule" : "plain",
      });
    }
  }
  return folders;
}

import { join } from "node:path";
import { findEntry } from "../git/find-entry.ts";
import { isBehindLink } from "../git/is-behind-link.ts";
import { readSubmoduleNames } from "../git/list-submodules.ts";
import { locateGitDir } from "../git/locate-git-dir.ts";
import { readIndexFacts } from "../git/read-index-facts.ts";
import { isSameFolder } from "../project/is-same-folder.ts";

/** The repository's own folder, or one inside with a git index of its own, such as a submodule. Plain data. */
export interface WorkingFolder {
  folder: string;
  /** Put before the folder's paths to make them begin at the repository's root. Empty for the repository itself. */
  prefix: string;
  /**
   * Says whether a machine gets the folder's history. It doesn't for a plain folder: .gitmodules doesn't name it, or
   * its git directory lies elsewhere.
   */
  kind: "repository" | "submodule" | "plain";
}

/** The repository's own folder first, then its submodules at any depth. */
export async function listWorkingFolders(
  repoRoot: string,
  kind: WorkingFolder["kind"] = "repository",
): Promise<WorkingFolder[]> {
  const folders: WorkingFolder[] = [{ folder: repoRoot, prefix: "", kind }];
  // `folders` grows during the loop.
  for (const parent of folders) {
    const { submodules } = await readIndexFacts(parent.folder);
    const present = submodules.filter(
      (path) => findEntry(join(parent.folder, path, ".git")) && !isBehindLink(parent.folder, `${path}/.git`),
    );
    const hasNames = present.length > 0 && parent.kind !== "plain";
    const names = hasNames ? await readSubmoduleNames(parent.folder) : null;
    for (const path of present) {
      const folder = join(parent.folder, path);
      const name = names?.get(path);
      const isSubmodule = name !== undefined && (await isGitDirInPlace(folder, parent.folder, name));
      folders.push({ folder, prefix: `${parent.prefix}${path}/`, kind: isSubmodule ? "submodule" : "plain" });
    }
  }
  return folders;
}

/** False for linked worktrees and renamed submodules: their git directories lie elsewhere and don't travel. */
async function isGitDirInPlace(folder: string, parentFolder: string, name: string): Promise<boolean> {
  if (findEntry(join(folder, ".git"))?.isDirectory()) return true;
  const place = join(locateGitDir(parentFolder).gitDir, "modules", name);
  return isSameFolder(locateGitDir(folder).gitDir, place);
}

import { stat } from "node:fs/promises";
import { dirname, relative } from "node:path";
import { readGit } from "../git/inspection-git.ts";
import { isBehindLink } from "../git/is-behind-link.ts";
import { groupByWorkingFolder } from "../plan/find-owning-repo.ts";
import { normalizeRepoRelativePath } from "../project/copy-rules.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";

type Layout = Pick<DesktopProjectLayout, "projectRoot" | "selectedProjectRootEntryRelPaths"> & {
  repos: readonly { repoRoot: string }[];
};

/**
 * Fails where a machine has no folder for a file of the project's, or one where nobody looks, as after a repository was renamed.
 * What is only gone here, as after `git clean`, the machine makes anew.
 */
export async function expectFolder(projectLayout: Layout, filePath: string): Promise<void> {
  try {
    // With the "/", no file passes for it.
    await stat(`${dirname(filePath)}/`);
  } catch (error) {
    const isGone = (error as NodeJS.ErrnoException).code === "ENOENT";
    if (!isGone || !(await canBeMade(projectLayout, filePath))) throw error;
  }
}

/** Whether what lies around the file travels, with nothing but folders on the way to it. */
async function canBeMade(projectLayout: Layout, filePath: string): Promise<boolean> {
  const { projectRoot, selectedProjectRootEntryRelPaths } = projectLayout;
  const path = normalizeRepoRelativePath(relative(projectRoot, filePath));
  if (isBehindLink(projectRoot, path)) return false;
  const [[owner] = []] = await groupByWorkingFolder(projectLayout, [{ sourcePath: filePath }]);
  if (!owner) return selectedProjectRootEntryRelPaths.includes(path.split("/")[0]!);
  return !(await hasCommittedOther(owner.folder, listFolders(relative(owner.folder, filePath))));
}

/** Without the person's changes, a machine has the link again that was deleted here, and would write to where it leads. */
async function hasCommittedOther(repoRoot: string, folders: readonly string[]): Promise<boolean> {
  const head = await readGit(repoRoot, ["rev-parse", "--quiet", "--verify", "HEAD"]);
  const entries = head && (await readGit(repoRoot, ["ls-tree", "-z", head, "--", ...folders]));
  return (entries || "").split("\0").some((entry) => {
    const [type = "", path = ""] = entry.split("\t");
    return folders.includes(path) && !type.includes(" tree ");
  });
}

/** Those around a file, from the outermost on. */
function listFolders(path: string): string[] {
  const folder = dirname(path);
  return folder === "." ? [] : [...listFolders(folder), folder];
}

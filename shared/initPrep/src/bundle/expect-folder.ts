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
 * Fails if the folder of a project's file is missing here, unless a machine can make the folder. After `git clean`, it
 * can. After the repository was renamed, it can't: the file would arrive in an old folder that nothing uses.
 */
export async function expectFolder(projectLayout: Layout, filePath: string): Promise<void> {
  try {
    // With the final "/", this fails for a file in the folder's place.
    await stat(`${dirname(filePath)}/`);
  } catch (error) {
    const isGone = (error as NodeJS.ErrnoException).code === "ENOENT";
    if (!isGone || !(await canBeMade(projectLayout, filePath))) throw error;
  }
}

/** Whether a machine can make the file's folder: what is around it travels, and no link or file stands in the way. */
async function canBeMade(projectLayout: Layout, filePath: string): Promise<boolean> {
  const { projectRoot, selectedProjectRootEntryRelPaths } = projectLayout;
  const path = normalizeRepoRelativePath(relative(projectRoot, filePath));
  if (isBehindLink(projectRoot, path)) return false;
  const [[owner] = []] = await groupByWorkingFolder(projectLayout, [{ sourcePath: filePath }]);
  if (!owner) return selectedProjectRootEntryRelPaths.includes(path.split("/")[0]!);
  return !(await hasCommittedOther(owner.folder, listFolders(relative(owner.folder, filePath))));
}

/**
 * Whether the last commit has a file or a link in the place of one of these folders. A machine that doesn't get the
 * person's changes still has a link that was deleted here, and would write to the link's target.
 */
async function hasCommittedOther(repoRoot: string, folders: readonly string[]): Promise<boolean> {
  const head = await readGit(repoRoot, ["rev-parse", "--quiet", "--verify", "HEAD"]);
  const entries = head && (await readGit(repoRoot, ["ls-tree", "-z", head, "--", ...folders]));
  return (entries || "").split("\0").some((entry) => {
    const [type = "", path = ""] = entry.split("\t");
    return folders.includes(path) && !type.includes(" tree ");
  });
}

/** The folders around a file, from the outermost on. */
function listFolders(path: string): string[] {
  const folder = dirname(path);
  return folder === "." ? [] : [...listFolders(folder), folder];
}

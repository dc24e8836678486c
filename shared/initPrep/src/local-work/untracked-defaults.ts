import { lstat } from "node:fs/promises";
import { basename, join } from "node:path";
import {
  createDesktopInitUntrackedExclusionMatcher,
  DESKTOP_INIT_AGENT_WORKTREE_DIR_PATHS,
  DESKTOP_INIT_UNTRACKED_AUTO_EXCLUDE_DIR_NAMES,
  DESKTOP_INIT_UNTRACKED_TREE_VERSION,
  type UntrackedExclusionMatcher,
} from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { PROJECT_METADATA_DIR_NAME } from "../project/project-metadata-file.ts";

export const UNTRACKED_FILES = ["ls-files", "--others", "--exclude-standard"] as const;

const autoExcludedNames: ReadonlySet<string> = new Set(DESKTOP_INIT_UNTRACKED_AUTO_EXCLUDE_DIR_NAMES);

/** Whether a folder of this name is left out unless the person chooses it. */
export function isAutoExcludedName(name: string): boolean {
  return autoExcludedNames.has(name);
}

/** Drops the default exclusions: files in git's index or a stash stay here only if the person has left them out. */
export function findUnticked(matcher: UntrackedExclusionMatcher | null): UntrackedExclusionMatcher {
  const excludedPaths = matcher?.excludedPaths.filter((path) => !isUsualFolder(path)) ?? [];
  return createDesktopInitUntrackedExclusionMatcher({ version: DESKTOP_INIT_UNTRACKED_TREE_VERSION, excludedPaths });
}

function isUsualFolder(path: string): boolean {
  const isAgentsFolder = DESKTOP_INIT_AGENT_WORKTREE_DIR_PATHS.some((folder) => path.endsWith(`${folder}/`));
  return isAgentsFolder || (path.endsWith("/") && isAutoExcludedName(basename(path)));
}

/** Whether the path, from a repository's root, is the client's own folder or lies in it. */
export function isRepoInitArtifactPath(path: string): boolean {
  return path === PROJECT_METADATA_DIR_NAME || path.startsWith(`${PROJECT_METADATA_DIR_NAME}/`);
}

/** Whether a listed path is a nested repository: git lists its folder, with "/" at the end, but not its files. */
export function isNestedRepoEntry(path: string): boolean {
  return path.endsWith("/");
}

/** A nested repository is left out unless the person chooses it: its files would travel without its history. */
export async function classifyNestedRepo(folder: string): Promise<{ autoExclude: boolean; heavyReason: string }> {
  const isLinkedWorktree = (await readEntry(join(folder, ".git")))?.isFile();
  return { autoExclude: true, heavyReason: isLinkedWorktree ? "Git worktree" : "Git repository" };
}

/** Whether the path is a symlink named like a dependency or build folder. Such links are left out by default, too. */
export async function isDefaultExcludedUntrackedSymlink(path: string): Promise<boolean> {
  return isAutoExcludedName(basename(path)) && !!(await readEntry(path))?.isSymbolicLink();
}

async function readEntry(path: string) {
  return lstat(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return null;
    throw error;
  });
}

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

/** Whether a folder of this name stays at home unless the person wants it. */
export function isAutoExcludedName(name: string): boolean {
  return autoExcludedNames.has(name);
}

/** What a person has left out. Dependencies and the like stay at home by themselves: no reason to keep anything else. */
export function findUnticked(matcher: UntrackedExclusionMatcher | null): UntrackedExclusionMatcher {
  const excludedPaths = matcher?.excludedPaths.filter((path) => !isUsualFolder(path)) ?? [];
  return createDesktopInitUntrackedExclusionMatcher({ version: DESKTOP_INIT_UNTRACKED_TREE_VERSION, excludedPaths });
}

function isUsualFolder(path: string): boolean {
  const isAgentsFolder = DESKTOP_INIT_AGENT_WORKTREE_DIR_PATHS.some((folder) => path.endsWith(`${folder}/`));
  return isAgentsFolder || (path.endsWith("/") && isAutoExcludedName(basename(path)));
}

/** Whether the path, from a repository's root, is the client's own. */
export function isRepoInitArtifactPath(path: string): boolean {
  return path === PROJECT_METADATA_DIR_NAME || path.startsWith(`${PROJECT_METADATA_DIR_NAME}/`);
}

/** Whether a listing names a folder, with "/" at its end: git looks into none that has a repository of its own. */
export function isNestedRepoEntry(path: string): boolean {
  return path.endsWith("/");
}

/** Such a folder stays at home unless the person wants it: its history would, and what it ignores would travel. */
export async function classifyNestedRepo(folder: string): Promise<{ autoExclude: boolean; heavyReason: string }> {
  const isLinkedWorktree = (await readEntry(join(folder, ".git")))?.isFile();
  return { autoExclude: true, heavyReason: isLinkedWorktree ? "Git worktree" : "Git repository" };
}

/** A link named like a dependency or build folder stands for one. */
export async function isDefaultExcludedUntrackedSymlink(path: string): Promise<boolean> {
  return isAutoExcludedName(basename(path)) && !!(await readEntry(path))?.isSymbolicLink();
}

async function readEntry(path: string) {
  return lstat(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return null;
    throw error;
  });
}

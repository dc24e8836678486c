import { realpath } from "node:fs/promises";
import { isAbsolute, join, relative, resolve } from "node:path";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import { inspectGit } from "../../git/inspection-git.ts";
import { locateGitDir } from "../../git/locate-git-dir.ts";
import { mapInParallel } from "../../project/map-in-parallel.ts";

const MAX_LISTING_BYTES = 1_048_576;

/** The part of a project's layout that the scan of conversations uses. */
export interface ThreadProjectLayout {
  projectRoot: string;
  projectRootIsGitRepo: boolean;
  repos: readonly { repoRoot: string }[];
}

/** The folders whose conversations belong to the project, as real paths. */
export interface ProjectThreadScope {
  roots: string[];
  /** Encloses the repositories, if there are several. Conversations that began directly in it count, too. */
  projectRoot: string;
}

export type ThreadScope = "current_project" | "other_project" | "unknown_scope";

/** Covers all worktrees of the selected repositories, wherever they lie. Null without a repository. */
export async function createProjectThreadScope(layout: ThreadProjectLayout | null): Promise<ProjectThreadScope | null> {
  const worktrees = await mapInParallel(selectedProjectRepoRootsFromLayout(layout), discoverGitWorktreeRoots);
  const roots = new Set(await Promise.all(worktrees.flat().map(realpathOrResolve)));
  if (!layout || roots.size === 0) return null;
  return { roots: [...roots], projectRoot: await realpathOrResolve(layout.projectRoot) };
}

/** Whether a conversation that began in this folder belongs to the project. Without a project, each one does. */
export async function classifyThreadScope(
  threadCwd: string | null,
  projectScope: ProjectThreadScope | null,
): Promise<ThreadScope> {
  if (!projectScope) return "current_project";
  if (!threadCwd || !isAbsolute(threadCwd)) return "unknown_scope";
  const folder = await realpathOrResolve(threadCwd);
  const { projectRoot, roots } = projectScope;
  const isOwn = folder === projectRoot || roots.some((root) => isPathInsideRoot(folder, root));
  return isOwn ? "current_project" : "other_project";
}

function selectedProjectRepoRootsFromLayout(layout: ThreadProjectLayout | null): string[] {
  if (!layout) return [];
  const roots = layout.projectRootIsGitRepo ? [layout.projectRoot] : layout.repos.map(({ repoRoot }) => repoRoot);
  return roots.filter(Boolean);
}

async function discoverGitWorktreeRoots(repoRoot: string): Promise<string[]> {
  try {
    const { commonDir } = locateGitDir(repoRoot);
    if (!(await exists(join(commonDir, "worktrees")))) return [repoRoot];
    const listing = await inspectGit(repoRoot, ["worktree", "list", "--porcelain"], { maxBuffer: MAX_LISTING_BYTES });
    const others = await mapInParallel(parseGitWorktreeListPorcelain(listing), async (root) => {
      // A repository from elsewhere may list any folder, so check. Folders that are gone count as its worktrees.
      const isOwn = !(await exists(root)) || sharesHistory(root, commonDir);
      return isOwn ? [root] : [];
    });
    return [repoRoot, ...others.flat()];
  } catch {
    return [repoRoot];
  }
}

function sharesHistory(folder: string, commonDir: string): boolean {
  try {
    return locateGitDir(folder).commonDir === commonDir;
  } catch {
    return false;
  }
}

function parseGitWorktreeListPorcelain(listing: string): string[] {
  return listing
    .split(/\r?\n/)
    .filter((line) => line.startsWith("worktree "))
    .map((line) => line.slice("worktree ".length).trim())
    .filter(Boolean);
}

/** Returns the path itself if the folder no longer exists. */
async function realpathOrResolve(path: string): Promise<string> {
  return realpath(path).catch(() => resolve(path));
}

function isPathInsideRoot(path: string, root: string): boolean {
  const way = relative(root, path);
  return !way.startsWith("..") && !isAbsolute(way);
}

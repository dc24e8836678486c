/*
 * Builds one tree of the untracked files in a project's repositories, with totals and the paths
 * that are left out by default. Repositories are split into working folders, which become targets
 * with a path prefix and git arguments of their own. One read of the targets fills the root, while
 * a second search looks for the folders to be shown collapsed. Those are added to the root after
 * the read and before the nodes and default exclusions are derived from it, so that both take them
 * into account.
 */
import {
  classifyDesktopInitUntrackedDirectory,
  computeDefaultDesktopInitUntrackedExclusions,
  DESKTOP_INIT_AGENT_WORKTREE_DIR_PATHS,
  DESKTOP_INIT_UNTRACKED_TREE_VERSION,
  normalizeDesktopInitBundleUntrackedExclusions,
  type UntrackedExclusions,
} from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { createPathPreviewAccumulator } from "../git/path-preview.ts";
import { mapInParallel } from "../project/map-in-parallel.ts";
import { type DesktopProjectLayout, getRepoPathPrefix } from "../project/project-layout.ts";
import {
  buildDefaultExcludeArgs,
  findAgentWorktreeFolders,
  findHeavyFolders,
  findSourceFolders,
} from "./find-collapsed-folders.ts";
import type { UntrackedFiles } from "./local-work.ts";
import {
  DEFAULT_UNTRACKED_ENUMERATION_MAX_STATS,
  readUntrackedTree,
  type UntrackedTarget,
} from "./read-untracked-tree.ts";
import { addCollapsedFolder } from "./untracked-tree.ts";
import { listUntrackedNodes, type UntrackedTreeNode } from "./untracked-tree-node.ts";
import { listWorkingFolders } from "./working-folders.ts";

export interface UntrackedFileTree {
  version: typeof DESKTOP_INIT_UNTRACKED_TREE_VERSION;
  /**
   * Collapsed folders that are added after the read don't raise this count.
   */
  totalFileCount: number;
  /**
   * Null if no size was read, which is also the case when there are no files.
   */
  totalSizeBytes: number | null;
  /** Not every size was read. */
  sizeApproximate: boolean;
  roots: UntrackedTreeNode[];
  defaultExclusions: UntrackedExclusions;
}

/**
 * Given to agent worktrees directly, because their folder names say nothing about what they are.
 */
const AGENT_WORKTREE_CLASSIFICATION = { autoExclude: true, heavyReason: "Disposable agent worktree" };

/** Lists new files and tracked files whose changes git is told to ignore, and which of them stay here by default. */
export async function enumerateUntrackedFileTree({
  projectLayout: { repos },
  maxStats = DEFAULT_UNTRACKED_ENUMERATION_MAX_STATS,
  untrackedFiles,
}: {
  projectLayout: Pick<DesktopProjectLayout, "repos">;
  maxStats?: number;
  /** Filled with the new files, so that they needn't be listed again to count them. */
  untrackedFiles?: UntrackedFiles;
}): Promise<UntrackedFileTree> {
  // Joins two prefixes: a repository at "api/" with a submodule at "libs/ui/" gives
  // "api/libs/ui/".
  const folders = await mapInParallel(repos, async ({ isPersonal, ...repo }) =>
    (await listWorkingFolders(repo.repoRoot)).map((folder) => ({
      ...folder,
      isPersonal,
      prefix: getRepoPathPrefix(repo) + folder.prefix,
    })),
  );
  // The source folders must be known first, because the exclude arguments depend on them.
  const targets = await mapInParallel(folders.flat(), async (folder): Promise<UntrackedTarget> => {
    const sourceFolders = await findSourceFolders(folder.folder);
    const files = createPathPreviewAccumulator();
    untrackedFiles?.set(folder.prefix, files);
    return { ...folder, args: buildDefaultExcludeArgs(sourceFolders), onFile: files.add, sourceFolders };
  });
  // Personal repositories are read like the others, but aren't searched for collapsed folders.
  const [root, collapsed] = await Promise.all([
    readUntrackedTree({ maxStats, targets }),
    mapInParallel(
      targets.filter(({ isPersonal }) => !isPersonal),
      findCollapsedFolders,
    ),
  ]);
  for (const path of collapsed.flatMap(({ heavy }) => heavy)) {
    const name = path.slice(path.lastIndexOf("/") + 1);
    // The files inside weren't counted, so the count is 0 and the name has to decide:
    // "web/node_modules" is judged as "node_modules".
    addCollapsedFolder(root, path, classifyDesktopInitUntrackedDirectory({ name, descendantFileCount: 0 }));
  }
  // Comes after the heavy folders: a path found by both searches keeps its first classification,
  // since a known entry isn't replaced.
  for (const path of collapsed.flatMap(({ agentWorktrees }) => agentWorktrees)) {
    addCollapsedFolder(root, path, AGENT_WORKTREE_CLASSIFICATION);
  }

  const { descendantFileCount, sizeBytes, statedDescendantCount } = root;
  // Excluded even if they don't exist: an agent may make its worktrees later.
  const reserved = repos.flatMap((repo) =>
    DESKTOP_INIT_AGENT_WORKTREE_DIR_PATHS.map((path) => `${getRepoPathPrefix(repo)}${path}/`),
  );
  // Reads the root's direct entries, so it has to follow both loops above.
  const { excludedPaths } = computeDefaultDesktopInitUntrackedExclusions(root.children);
  return {
    version: DESKTOP_INIT_UNTRACKED_TREE_VERSION,
    totalFileCount: descendantFileCount,
    totalSizeBytes: statedDescendantCount > 0 ? sizeBytes : null,
    sizeApproximate: statedDescendantCount < descendantFileCount,
    roots: listUntrackedNodes(root),
    defaultExclusions: normalizeDesktopInitBundleUntrackedExclusions({
      excludedPaths: [...excludedPaths, ...reserved],
    }),
  };
}

/**
 * Both searches return paths relative to the working folder; the prefix makes them fit the tree.
 */
async function findCollapsedFolders({ args, folder, prefix }: UntrackedTarget) {
  const [heavy, agentWorktrees] = await Promise.all([findHeavyFolders(folder, args), findAgentWorktreeFolders(folder)]);
  const toDisplayPath = (path: string) => prefix + path;
  return { heavy: heavy.map(toDisplayPath), agentWorktrees: agentWorktrees.map(toDisplayPath) };
}

import {
  DESKTOP_INIT_UNTRACKED_TREE_MAX_CHILDREN_PER_DIR,
  DESKTOP_INIT_UNTRACKED_TREE_VERSION,
} from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { mapInParallel } from "../project/map-in-parallel.ts";
import { type DesktopProjectLayout, getRepoPathPrefix } from "../project/project-layout.ts";
import { findSourceFolders } from "./find-collapsed-folders.ts";
import {
  DEFAULT_UNTRACKED_ENUMERATION_MAX_STATS,
  readUntrackedTree,
  type UntrackedTarget,
} from "./read-untracked-tree.ts";
import { findUntrackedFolder } from "./untracked-tree.ts";
import { listUntrackedNodes, type UntrackedTreeNode } from "./untracked-tree-node.ts";

export interface UntrackedTreeChildrenPage {
  version: typeof DESKTOP_INIT_UNTRACKED_TREE_VERSION;
  dirPath: string;
  children: UntrackedTreeNode[];
  /** Null when nothing comes after this page. */
  nextOffset: number | null;
}

/** One page of what an untracked folder holds, be it left out by default or not. */
export async function enumerateUntrackedTreeChildren({
  projectLayout: { repos },
  maxStats = DEFAULT_UNTRACKED_ENUMERATION_MAX_STATS,
  ...asked
}: {
  projectLayout: Pick<DesktopProjectLayout, "repos">;
  /** From the project's root. */
  dirPath: string;
  offset?: number;
  limit?: number;
  maxStats?: number;
}): Promise<UntrackedTreeChildrenPage> {
  const dirPath = asked.dirPath.trim();
  if (!dirPath) throw new Error("Untracked tree children require a directory path.");
  const path = dirPath.split("/").filter(Boolean).join("/");
  const offset = readCount(asked.offset) ?? 0;
  const limit = readCount(asked.limit) ?? DESKTOP_INIT_UNTRACKED_TREE_MAX_CHILDREN_PER_DIR;

  const owners = repos.filter((repo) => `${path}/`.startsWith(getRepoPathPrefix(repo)));
  const targets = await mapInParallel(owners, async (repo): Promise<UntrackedTarget> => {
    const { repoRoot } = repo;
    const prefix = getRepoPathPrefix(repo);
    const inRepo = path.slice(prefix.length);
    // A name may hold what git takes for a pattern.
    const args = inRepo ? ["--", `:(literal)${inRepo}`] : [];
    return { repoRoot, prefix, args, sourceFolders: await findSourceFolders(repoRoot) };
  });
  const root = await readUntrackedTree({ maxStats, targets });

  const folder = findUntrackedFolder(root, path);
  const children = folder ? listUntrackedNodes(folder, { offset, limit }) : [];
  const end = offset + children.length;
  return {
    version: DESKTOP_INIT_UNTRACKED_TREE_VERSION,
    dirPath,
    children,
    nextOffset: folder && end < folder.entries.size ? end : null,
  };
}

function readCount(value: number | undefined): number | null {
  return value !== undefined && Number.isFinite(value) && value >= 1 ? Math.trunc(value) : null;
}

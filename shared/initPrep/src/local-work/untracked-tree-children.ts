import { join } from "node:path";
import {
  DESKTOP_INIT_UNTRACKED_TREE_MAX_CHILDREN_PER_DIR,
  DESKTOP_INIT_UNTRACKED_TREE_VERSION,
} from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { findEntry } from "../git/find-entry.ts";
import { isBehindLink } from "../git/is-behind-link.ts";
import { mapInParallel } from "../project/map-in-parallel.ts";
import { type DesktopProjectLayout, getRepoPathPrefix } from "../project/project-layout.ts";
import { buildDefaultExcludeArgs, findSourceFolders } from "./find-collapsed-folders.ts";
import {
  DEFAULT_UNTRACKED_ENUMERATION_MAX_STATS,
  readUntrackedTree,
  type UntrackedTarget,
} from "./read-untracked-tree.ts";
import { findUntrackedFolder } from "./untracked-tree.ts";
import { listUntrackedNodes, type UntrackedTreeNode } from "./untracked-tree-node.ts";
import { listWorkingFolders, type WorkingFolder } from "./working-folders.ts";

export interface UntrackedTreeChildrenPage {
  version: typeof DESKTOP_INIT_UNTRACKED_TREE_VERSION;
  dirPath: string;
  children: UntrackedTreeNode[];
  /** The `offset` of the next page. Null after the last page. */
  nextOffset: number | null;
}

/** Returns one page of an untracked folder's children, even if the folder is left out by default. */
export async function enumerateUntrackedTreeChildren({
  projectLayout: { repos },
  maxStats = DEFAULT_UNTRACKED_ENUMERATION_MAX_STATS,
  ...asked
}: {
  projectLayout: Pick<DesktopProjectLayout, "repos">;
  /** Relative to the project's root. */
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

  const targets = await mapInParallel(repos, async (repo) => {
    const prefix = getRepoPathPrefix(repo);
    const isConcerned = `${path}/`.startsWith(prefix) || prefix.startsWith(`${path}/`);
    return isConcerned ? findTargets(await listWorkingFolders(repo.repoRoot), prefix, path) : [];
  });
  const root = await readUntrackedTree({ maxStats, targets: targets.flat() });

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

/** Finds the working folders inside the path, and the one around it, limited to the files inside the path. */
async function findTargets(
  folders: readonly WorkingFolder[],
  rootPrefix: string,
  path: string,
  { isNested = false } = {},
): Promise<UntrackedTarget[]> {
  const shown = folders.map((folder) => ({ ...folder, prefix: rootPrefix + folder.prefix }));
  // The last match is the innermost folder: nested folders come after the folders around them.
  const owner = shown.findLast(({ prefix }) => `${path}/`.startsWith(prefix));
  const inOwner = owner ? path.slice(owner.prefix.length) : "";
  const nested = owner && findNestedRepo(owner.folder, inOwner);
  if (nested) {
    const nestedFolders = await listWorkingFolders(join(owner.folder, nested), "plain");
    return findTargets(nestedFolders, `${owner.prefix}${nested}/`, path, { isNested: true });
  }
  const asked = shown.filter((folder) => folder === owner || folder.prefix.startsWith(`${path}/`));
  return mapInParallel(asked, async (folder) => {
    const part = folder === owner ? inOwner : "";
    const sourceFolders = await findSourceFolders(folder.folder);
    return {
      ...folder,
      args: [
        // In a nested repository, what is left out by default can't be chosen, so it isn't shown.
        ...(isNested ? buildDefaultExcludeArgs(sourceFolders) : []),
        // Git would treat some characters in a name as a pattern.
        ...(part ? ["--", `:(literal)${part}`] : []),
      ],
      isAskedFor: (file) => !part || file.startsWith(`${part}/`),
      sourceFolders,
    };
  });
}

/** The outermost untracked repository that the path lies in, if there is one. Git lists it without its files. */
function findNestedRepo(folder: string, path: string): string | undefined {
  const names = path.split("/").filter(Boolean);
  if (names.includes("..")) return undefined;
  const folders = names.map((_name, index) => names.slice(0, index + 1).join("/"));
  return folders.find((each) => !isBehindLink(folder, `${each}/.git`) && findEntry(join(folder, each, ".git")));
}

function readCount(value: number | undefined): number | null {
  return value !== undefined && Number.isFinite(value) && value >= 1 ? Math.trunc(value) : null;
}

import { compareTexts } from "@orvane/forgebay-core/compare-texts";
import {
  classifyDesktopInitUntrackedDirectory,
  DESKTOP_INIT_UNTRACKED_TREE_MAX_CHILDREN_PER_DIR,
} from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import type { UntrackedEntry, UntrackedFile, UntrackedFolder } from "./untracked-tree.ts";

/** A file or folder as pages get it. */
export interface UntrackedTreeNode {
  path: string;
  label: string;
  kind: "directory" | "file";
  descendantFileCount: number;
  /** Null if no size was read. */
  sizeBytes: number | null;
  sizeApproximate: boolean;
  heavy: boolean;
  /** Left out unless the person chooses it. */
  autoExclude: boolean;
  heavyReason: string | null;
  childrenTruncated: boolean;
  children: UntrackedTreeNode[];
}

/** More nodes would block the window that gets them. The page requests the rest later, folder by folder. */
const MAX_NODES = 5_000;

/** Some of a folder's children, the biggest first, with what lies in them. */
export function listUntrackedNodes(
  folder: UntrackedFolder,
  { offset = 0, limit = DESKTOP_INIT_UNTRACKED_TREE_MAX_CHILDREN_PER_DIR } = {},
): UntrackedTreeNode[] {
  const open: { node: UntrackedTreeNode; entries: UntrackedFolder["entries"] }[] = [];
  const buildNodes = (entries: readonly UntrackedEntry[]) =>
    entries.map((entry) => {
      if (entry.kind === "file") return buildFileNode(entry);
      const node = buildFolderNode(entry);
      if (!entry.collapse && !node.autoExclude) open.push({ node, entries: entry.entries });
      return node;
    });

  const nodes = buildNodes(takeFirst(folder.entries, offset + limit).slice(offset));
  let count = nodes.length;
  // `open` grows during the loop, so that upper folders are listed first.
  for (const { entries, node } of open) {
    if (count >= MAX_NODES) break;
    node.children = buildNodes(takeFirst(entries, DESKTOP_INIT_UNTRACKED_TREE_MAX_CHILDREN_PER_DIR));
    node.childrenTruncated = node.children.length < entries.size;
    count += node.children.length;
  }
  return nodes;
}

function buildFileNode({ autoExclude, heavyReason, label, path, sizeBytes }: UntrackedFile): UntrackedTreeNode {
  return {
    path,
    label,
    kind: "file",
    descendantFileCount: 1,
    sizeBytes,
    sizeApproximate: sizeBytes === null,
    heavy: autoExclude,
    autoExclude,
    heavyReason,
    childrenTruncated: false,
    children: [],
  };
}

/** Builds the node without its children. */
function buildFolderNode(folder: UntrackedFolder): UntrackedTreeNode {
  const { collapse, descendantFileCount, entries, isSource, label, path, statedDescendantCount } = folder;
  const { autoExclude, heavy, heavyReason } = collapse
    ? { ...collapse, heavy: true }
    : classifyDesktopInitUntrackedDirectory({ name: isSource ? "" : label, descendantFileCount });
  return {
    path,
    label,
    kind: "directory",
    descendantFileCount,
    sizeBytes: statedDescendantCount > 0 ? folder.sizeBytes : null,
    sizeApproximate: statedDescendantCount < descendantFileCount,
    heavy,
    autoExclude,
    heavyReason,
    childrenTruncated: !!collapse || entries.size > 0,
    children: [],
  };
}

/** Returns the first entries in order. Sorting all entries of a folder with very many files would block the window. */
function takeFirst(entries: UntrackedFolder["entries"], count: number): UntrackedEntry[] {
  let first: UntrackedEntry[] = [];
  let last: UntrackedEntry | undefined;
  for (const entry of entries.values()) {
    if (last && compareEntries(entry, last) >= 0) continue;
    first.push(entry);
    if (first.length < 2 * count) continue;
    first = first.sort(compareEntries).slice(0, count);
    last = first.at(-1);
  }
  return first.sort(compareEntries).slice(0, count);
}

function compareEntries(a: UntrackedEntry, b: UntrackedEntry): number {
  return (b.sizeBytes ?? 0) - (a.sizeBytes ?? 0) || compareTexts(a.label, b.label);
}

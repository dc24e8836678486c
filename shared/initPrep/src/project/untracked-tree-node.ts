/*
 * Turns entries of the untracked tree into the plain nodes that pages show. Listing a folder picks
 * its biggest entries and builds a node for each, and a folder's node lists its own children in
 * the same way, so one call descends until it meets files, collapsed folders or folders that are
 * excluded by default.
 */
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
  /** Null when nothing is known of it. */
  sizeBytes: number | null;
  sizeApproximate: boolean;
  heavy: boolean;
  /** Stays at home unless the person wants it. */
  autoExclude: boolean;
  heavyReason: string | null;
  childrenTruncated: boolean;
  children: UntrackedTreeNode[];
}

const compareLabels = new Intl.Collator().compare;

/** Some of a folder's children, the biggest first. */
export function listUntrackedNodes(
  folder: UntrackedFolder,
  { offset = 0, limit = DESKTOP_INIT_UNTRACKED_TREE_MAX_CHILDREN_PER_DIR } = {},
): UntrackedTreeNode[] {
  // Items before the offset must be ranked too: offset 100 and limit 50 take the first 150, then
  // drop 100.
  return takeFirst(folder.entries.values(), offset + limit, compareEntries)
    .slice(offset)
    .map(buildNode);
}

function buildNode(entry: UntrackedEntry): UntrackedTreeNode {
  return entry.kind === "file" ? buildFileNode(entry) : buildFolderNode(entry);
}

function buildFileNode({ autoExclude, label, path, sizeBytes }: UntrackedFile): UntrackedTreeNode {
  // Gives only the wording of the reason. Whether the file is excluded was already decided in its
  // entry.
  const { heavyReason } = classifyDesktopInitUntrackedDirectory({ name: label, descendantFileCount: 1 });
  return {
    path,
    label,
    kind: "file",
    descendantFileCount: 1,
    sizeBytes,
    sizeApproximate: sizeBytes === null,
    heavy: autoExclude,
    autoExclude,
    heavyReason: autoExclude ? heavyReason : null,
    childrenTruncated: false,
    children: [],
  };
}

function buildFolderNode(folder: UntrackedFolder): UntrackedTreeNode {
  const { collapse, descendantFileCount, entries, label, path, statedDescendantCount } = folder;
  const classification = collapse
    ? { ...collapse, heavy: true }
    : classifyDesktopInitUntrackedDirectory({ name: label, descendantFileCount });
  // Ends the descent. An excluded folder that has entries then counts as truncated, since 0 is
  // less than its number of entries.
  const children = classification.autoExclude || collapse ? [] : listUntrackedNodes(folder);
  return {
    path,
    label,
    kind: "directory",
    descendantFileCount,
    sizeBytes: statedDescendantCount > 0 ? folder.sizeBytes : null,
    sizeApproximate: statedDescendantCount < descendantFileCount,
    heavy: classification.heavy,
    autoExclude: classification.autoExclude,
    heavyReason: classification.heavyReason,
    childrenTruncated: !!collapse || children.length < entries.size,
    children,
  };
}

function compareEntries(a: UntrackedEntry, b: UntrackedEntry): number {
  // Unknown sizes rank as 0, and labels settle ties.
  return (b.sizeBytes ?? 0) - (a.sizeBytes ?? 0) || compareLabels(a.label, b.label);
}

/** Sorting a folder with very many files whole would hold the window up. */
function takeFirst<Item>(items: Iterable<Item>, count: number, compare: (a: Item, b: Item) => number): Item[] {
  // Holds fewer than twice `count` items between rounds, and `last` is the worst one kept at the
  // latest cut. With count 2, the sizes 5, 9, 1, 7 are cut to 9, 7; after that 6 is skipped, 8 is
  // added, and the final sort gives 9, 8.
  let first: Item[] = [];
  let last: Item | undefined;
  for (const item of items) {
    if (last !== undefined && compare(item, last) >= 0) continue;
    first.push(item);
    if (first.length < 2 * count) continue;
    first = first.sort(compare).slice(0, count);
    last = first.at(-1);
  }
  return first.sort(compare).slice(0, count);
}

import { createInventoryLeaf, type InventoryLeaf, type InventoryLeafInput } from "./inventory-leaf.ts";
import { type BundleInventoryItem, buildInventoryTree } from "./inventory-tree.ts";
import { createLargestLeaves } from "./largest-leaves.ts";

export const MAX_BUNDLE_INVENTORY_LEAVES_PER_CATEGORY = 2_000;

export type BundleInventoryCategoryName =
  | "repository"
  | "git_lfs_worktree"
  | "dirty_changes"
  | "untracked_files"
  | "setup_artifacts"
  | "database_dumps"
  | "agent_config"
  | "agent_thread_history";

export interface BundleInventoryCategory {
  category: BundleInventoryCategoryName;
  totalSizeBytes: number;
  /** Captured leaves are those in `items`; the totals count the omitted ones, too. */
  capturedSizeBytes: number;
  totalFileCount: number;
  capturedFileCount: number;
  omittedFileCount: number;
  /** Null when nothing was omitted. */
  omittedSizeBytes: number | null;
  items: BundleInventoryItem[];
}

export interface BundleInventoryCategoryAccumulator {
  addLeaf(leaf: InventoryLeaf | null): void;
  addLeaves(leaves: readonly InventoryLeaf[]): void;
  addInventoryFile(file: Omit<InventoryLeafInput, "kind"> & Partial<Pick<InventoryLeafInput, "kind">>): void;
  /** Describes what was added so far. `totalSizeBytes`, if measured elsewhere, replaces the sum of the leaves. */
  toInventoryCategory(options?: { totalSizeBytes?: number | null }): BundleInventoryCategory;
}

/** Counts all files that a builder puts into the bundle, but lists only the largest ones. */
export function createBundleInventoryCategoryAccumulator({
  category,
  maxCapturedLeaves = MAX_BUNDLE_INVENTORY_LEAVES_PER_CATEGORY,
}: {
  category: BundleInventoryCategoryName;
  maxCapturedLeaves?: number;
}): BundleInventoryCategoryAccumulator {
  const capacity = readWholeNumber(maxCapturedLeaves) ?? MAX_BUNDLE_INVENTORY_LEAVES_PER_CATEGORY;
  const largest = createLargestLeaves(capacity);
  let fileCount = 0;
  let sizeBytes = 0;
  return { addLeaf, addLeaves, addInventoryFile, toInventoryCategory };

  function addLeaf(leaf: InventoryLeaf | null): void {
    if (!leaf || leaf.sizeBytes <= 0) return;
    fileCount += 1;
    sizeBytes += leaf.sizeBytes;
    largest.offer(leaf);
  }

  function addLeaves(leaves: readonly InventoryLeaf[]): void {
    for (const leaf of leaves) addLeaf(leaf);
  }

  function addInventoryFile({
    kind = "file",
    ...file
  }: Parameters<BundleInventoryCategoryAccumulator["addInventoryFile"]>[0]): void {
    addLeaf(createInventoryLeaf({ kind, ...file }));
  }

  function toInventoryCategory({
    totalSizeBytes: measured = null,
  }: {
    totalSizeBytes?: number | null;
  } = {}): BundleInventoryCategory {
    const leaves = largest.list();
    const totalSizeBytes = readWholeNumber(measured) ?? sizeBytes;
    const capturedSizeBytes = leaves.reduce((sum, leaf) => sum + leaf.sizeBytes, 0);
    const omittedFileCount = fileCount - leaves.length;
    return {
      category,
      totalSizeBytes,
      capturedSizeBytes,
      totalFileCount: fileCount,
      capturedFileCount: leaves.length,
      omittedFileCount,
      omittedSizeBytes: omittedFileCount > 0 ? Math.max(0, totalSizeBytes - capturedSizeBytes) : null,
      items: buildInventoryTree(category, leaves),
    };
  }
}

/** Rounds down, and returns null for anything below 1. */
function readWholeNumber(value: number | null): number | null {
  return value !== null && Number.isFinite(value) && value >= 1 ? Math.trunc(value) : null;
}

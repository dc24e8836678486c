import {
  type BundleInventoryCategory,
  type BundleInventoryCategoryAccumulator,
  type BundleInventoryCategoryName,
  createBundleInventoryCategoryAccumulator,
} from "./bundle-inventory-category.ts";
import { createInventoryLeaf, type InventoryLeaf } from "./inventory-leaf.ts";

export const BUNDLE_INVENTORY_VERSION = 1;

/** What a prepared bundle holds, and where its bytes go. Only for people to look at. */
export interface DesktopInitBundleInventory {
  version: typeof BUNDLE_INVENTORY_VERSION;
  /** Always all of them, in a fixed order. */
  categories: BundleInventoryCategory[];
}

/** Staged bytes for each kind of payload. */
export interface BundleByteCategories {
  committedGitBytes: number;
  gitMetadataBytes: number;
  lfsWorktreeBytes: number;
  dirtyChangesBytes: number;
  untrackedArchiveBytes: number;
  setupArtifactsBytes: number;
  databaseDumpBytes: number;
  agentConfigBytes: number;
  agentThreadHistoryBytes: number;
}

/** What a payload builder tells the inventory. The leaves count only without an accumulator. */
export interface InventoryContribution {
  inventoryAccumulator: BundleInventoryCategoryAccumulator | null;
  inventoryLeaves: readonly InventoryLeaf[];
}

/** The repositories' builder feeds several categories. */
export interface RepoInventoryContribution {
  repositoryInventoryAccumulator: BundleInventoryCategoryAccumulator | null;
  repositoryInventoryLeaves: readonly InventoryLeaf[];
  gitMetadataInventoryLeaves: readonly InventoryLeaf[];
  lfsWorktree: InventoryContribution;
  dirtyInventoryAccumulator: BundleInventoryCategoryAccumulator | null;
  dirtyInventoryLeaves: readonly InventoryLeaf[];
  untrackedInventoryAccumulator: BundleInventoryCategoryAccumulator | null;
  untrackedInventoryLeaves: readonly InventoryLeaf[];
}

/** Adds the global Git configuration to the repositories' accumulator: call it once for each staging. */
export function buildDesktopInitBundleInventory({
  agentConfig = null,
  agentThreadHistory = null,
  categories: bytes,
  database,
  globalGitConfigBytes,
  repoPayloads,
  setupArtifacts,
}: {
  agentConfig?: InventoryContribution | null;
  agentThreadHistory?: InventoryContribution | null;
  categories: BundleByteCategories;
  database: InventoryContribution;
  globalGitConfigBytes: number;
  repoPayloads: RepoInventoryContribution;
  setupArtifacts: InventoryContribution;
}): DesktopInitBundleInventory {
  const globalGitConfig = createInventoryLeaf({
    kind: "metadata",
    label: "Global Git config",
    path: "global-git",
    sizeBytes: globalGitConfigBytes,
  });
  repoPayloads.repositoryInventoryAccumulator?.addLeaf(globalGitConfig);
  const repositoryLeaves = [
    ...repoPayloads.repositoryInventoryLeaves,
    ...repoPayloads.gitMetadataInventoryLeaves,
    ...(globalGitConfig ? [globalGitConfig] : []),
  ];

  return {
    version: BUNDLE_INVENTORY_VERSION,
    categories: [
      buildInventoryCategory({
        category: "repository",
        accumulator: repoPayloads.repositoryInventoryAccumulator,
        leaves: repositoryLeaves,
        totalSizeBytes: bytes.committedGitBytes + bytes.gitMetadataBytes,
      }),
      buildContributed("git_lfs_worktree", repoPayloads.lfsWorktree, bytes.lfsWorktreeBytes),
      buildInventoryCategory({
        category: "dirty_changes",
        accumulator: repoPayloads.dirtyInventoryAccumulator,
        leaves: repoPayloads.dirtyInventoryLeaves,
        totalSizeBytes: bytes.dirtyChangesBytes,
      }),
      buildInventoryCategory({
        category: "untracked_files",
        accumulator: repoPayloads.untrackedInventoryAccumulator,
        leaves: repoPayloads.untrackedInventoryLeaves,
        totalSizeBytes: bytes.untrackedArchiveBytes,
      }),
      buildContributed("setup_artifacts", setupArtifacts, bytes.setupArtifactsBytes),
      buildContributed("database_dumps", database, bytes.databaseDumpBytes),
      buildContributed("agent_config", agentConfig, bytes.agentConfigBytes),
      buildContributed("agent_thread_history", agentThreadHistory, bytes.agentThreadHistoryBytes),
    ],
  };
}

function buildContributed(
  category: BundleInventoryCategoryName,
  contribution: InventoryContribution | null,
  totalSizeBytes: number,
): BundleInventoryCategory {
  return buildInventoryCategory({
    category,
    accumulator: contribution?.inventoryAccumulator ?? null,
    leaves: contribution?.inventoryLeaves,
    totalSizeBytes,
  });
}

export function buildInventoryCategory({
  accumulator,
  category,
  leaves = [],
  totalSizeBytes,
}: {
  accumulator: BundleInventoryCategoryAccumulator | null;
  category: BundleInventoryCategoryName;
  leaves?: readonly InventoryLeaf[];
  totalSizeBytes: number;
}): BundleInventoryCategory {
  if (accumulator) return accumulator.toInventoryCategory({ totalSizeBytes });
  const fresh = createBundleInventoryCategoryAccumulator({ category });
  fresh.addLeaves(leaves);
  return fresh.toInventoryCategory({ totalSizeBytes });
}

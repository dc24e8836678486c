import {
  type BundleInventoryCategory,
  type BundleInventoryCategoryAccumulator,
  type BundleInventoryCategoryName,
  createBundleInventoryCategoryAccumulator,
} from "./bundle-inventory-category.ts";
import type { InventoryLeaf } from "./inventory-leaf.ts";

export const BUNDLE_INVENTORY_VERSION = 1;

/** What a prepared bundle holds, and where its bytes go. Only for people to look at. */
export interface DesktopInitBundleInventory {
  version: typeof BUNDLE_INVENTORY_VERSION;
  /** Always every category, in a fixed order. */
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

/** What a payload builder reports to the inventory. `inventoryLeaves` count only if the accumulator is null. */
export interface InventoryContribution {
  inventoryAccumulator: BundleInventoryCategoryAccumulator | null;
  inventoryLeaves: readonly InventoryLeaf[];
}

/** What the builder of the repositories' payloads reports: it adds to several categories. */
export interface RepoInventoryContribution {
  repositoryInventoryAccumulator: BundleInventoryCategoryAccumulator;
  lfsWorktree: { inventoryAccumulator: BundleInventoryCategoryAccumulator };
  dirtyInventoryAccumulator: BundleInventoryCategoryAccumulator;
  untrackedInventoryAccumulator: BundleInventoryCategoryAccumulator;
}

/** Also adds the global Git configuration to the repositories' accumulator, so call it only once for each staging. */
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
  const { dirtyInventoryAccumulator, lfsWorktree, repositoryInventoryAccumulator, untrackedInventoryAccumulator } =
    repoPayloads;
  repositoryInventoryAccumulator.addInventoryFile({
    kind: "metadata",
    label: "Global Git config",
    path: "global-git",
    sizeBytes: globalGitConfigBytes,
  });

  return {
    version: BUNDLE_INVENTORY_VERSION,
    categories: [
      repositoryInventoryAccumulator.toInventoryCategory({
        totalSizeBytes: bytes.committedGitBytes + bytes.gitMetadataBytes,
      }),
      lfsWorktree.inventoryAccumulator.toInventoryCategory({ totalSizeBytes: bytes.lfsWorktreeBytes }),
      dirtyInventoryAccumulator.toInventoryCategory({ totalSizeBytes: bytes.dirtyChangesBytes }),
      untrackedInventoryAccumulator.toInventoryCategory({ totalSizeBytes: bytes.untrackedArchiveBytes }),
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
  const { inventoryAccumulator = null, inventoryLeaves = [] } = contribution ?? {};
  if (inventoryAccumulator) return inventoryAccumulator.toInventoryCategory({ totalSizeBytes });
  const fresh = createBundleInventoryCategoryAccumulator({ category });
  fresh.addLeaves(inventoryLeaves);
  return fresh.toInventoryCategory({ totalSizeBytes });
}

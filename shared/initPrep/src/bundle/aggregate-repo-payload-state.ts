import { createLeftHere, type LeftHere } from "../local-work/left-here.ts";
import type { RepoInventoryContribution } from "./bundle-inventory.ts";
import {
  type BundleInventoryCategoryAccumulator,
  createBundleInventoryCategoryAccumulator,
} from "./bundle-inventory-category.ts";

/** What a project's repositories put into the bundle, and what stays here. Each repository adds its numbers. */
export interface AggregateRepoPayloadState extends RepoInventoryContribution {
  /** Includes the files of repositories that have no commit yet, and those beside the repositories. */
  committedGitBytes: number;
  gitMetadataBytes: number;
  dirtyChangesBytes: number;
  untrackedArchiveBytes: number;
  lfsWorktree: {
    detectedPathCount: number;
    copiedPathCount: number;
    sizeBytes: number;
    inventoryAccumulator: BundleInventoryCategoryAccumulator;
  };
  leftHere: LeftHere;
}

export function createAggregateRepoPayloadState(): AggregateRepoPayloadState {
  return {
    committedGitBytes: 0,
    gitMetadataBytes: 0,
    dirtyChangesBytes: 0,
    untrackedArchiveBytes: 0,
    lfsWorktree: {
      detectedPathCount: 0,
      copiedPathCount: 0,
      sizeBytes: 0,
      inventoryAccumulator: createBundleInventoryCategoryAccumulator({ category: "git_lfs_worktree" }),
    },
    leftHere: createLeftHere(),
    repositoryInventoryAccumulator: createBundleInventoryCategoryAccumulator({ category: "repository" }),
    dirtyInventoryAccumulator: createBundleInventoryCategoryAccumulator({ category: "dirty_changes" }),
    untrackedInventoryAccumulator: createBundleInventoryCategoryAccumulator({ category: "untracked_files" }),
  };
}

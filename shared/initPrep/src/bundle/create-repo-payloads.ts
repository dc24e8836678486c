import { join } from "node:path";
import type { UntrackedExclusionMatcher } from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { copyRepositoryGitMetadata } from "../git/copy-git-metadata.ts";
import { type GitHeadInfo, readGitHeadInfo } from "../project/dirty-worktree.ts";
import { copyUntrackedFiles } from "./copy-untracked-files.ts";
import { createCommittedBundle } from "./create-committed-bundle.ts";
import { createLfsWorktreePayloads } from "./create-lfs-worktree-payloads.ts";
import { directorySize } from "./directory-size.ts";
import type { RepoPayload } from "./repo-payload.ts";
import { streamTrackedPaths } from "./stream-tracked-paths.ts";
import { writeDirtyPayloads } from "./write-dirty-payloads.ts";

/** What of a project's uncommitted work travels. */
export interface LocalChangeOptions {
  copyLocalChanges: boolean;
  /** Whether untracked files are a choice of their own. */
  copyUntrackedIndependently: boolean;
  includeUntrackedArchives: boolean;
  untrackedExclusionMatcher: UntrackedExclusionMatcher | null;
}

/** Stages one repository so that a machine can rebuild it: history, settings and local changes. */
export async function createRepoPayloads(
  repo: RepoPayload,
  options: LocalChangeOptions,
): Promise<{ hasLfsManifest: boolean; repoHead: GitHeadInfo }> {
  const { displayPrefix, ownership, payloadRoot, repoRoot, totals } = repo;
  const { copyUntrackedIndependently, includeUntrackedArchives, untrackedExclusionMatcher } = options;
  const { repositoryInventoryAccumulator: inventory } = totals;
  const repoHead = await readGitHeadInfo(repoRoot);
  if (repoHead.commit) {
    const sizeBytes = await createCommittedBundle(repo);
    totals.committedGitBytes += sizeBytes;
    inventory.addInventoryFile({
      kind: "git_bundle",
      label: "Committed Git bundle",
      path: `${displayPrefix}committed.git.bundle`,
      sizeBytes,
    });
    await streamTrackedPaths(repoRoot, ownership.add);
  } else if (includeUntrackedArchives || !copyUntrackedIndependently) {
    // Such a repository is nothing but its files.
    totals.committedGitBytes += await copyUntrackedFiles({
      destinationRoot: join(payloadRoot, "unborn-files"),
      inventoryAccumulator: inventory,
      repo,
      untrackedExclusionMatcher,
    });
  }

  const metadataRoot = join(payloadRoot, "git-metadata");
  await copyRepositoryGitMetadata({ repoRoot, metadataRoot });
  const sizeBytes = await directorySize(metadataRoot);
  totals.gitMetadataBytes += sizeBytes;
  inventory.addInventoryFile({
    kind: "metadata",
    label: "Repository Git metadata",
    path: `${displayPrefix}git-metadata`,
    sizeBytes,
  });

  const hasLfsManifest = await createLfsWorktreePayloads(repo);
  await writeDirtyPayloads({ ...options, repo, headCommit: repoHead.commit });
  return { hasLfsManifest, repoHead };
}

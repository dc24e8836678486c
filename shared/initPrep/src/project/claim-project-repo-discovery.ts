import { randomUUID } from "node:crypto";
import type { DiscoveryRepo, ProjectRepoDiscovery } from "./discover-project-repos.ts";
import { writeLocalGitConfig } from "./local-git-config.ts";
import { mapInParallel } from "./map-in-parallel.ts";
import {
  type ProjectRepoInventory,
  type ProjectRepoInventoryEntry,
  writeProjectRepoInventory,
} from "./project-repo-inventory.ts";

export interface ProjectRepoDiscoveryClaim {
  discovery: ProjectRepoDiscovery;
  /** Null when the project's root is itself a repository. */
  inventory: ProjectRepoInventory | null;
  /** The repositories into whose settings this claim has written an id. */
  repoIdWrites: { relPath: string; repoId: string }[];
}

/** Gives each repository of a project folder its lasting id and writes the inventory. */
export async function claimProjectRepoDiscovery({
  discovery,
  existingInventory,
  kept,
  selectedProjectRootEntryRelPaths = null,
  beforeWriting,
}: {
  /** With only the selected repositories. */
  discovery: ProjectRepoDiscovery;
  existingInventory: ProjectRepoInventory | null;
  /** Lists to keep from the last inventory, since they name something that is missing only for a while. */
  kept?: Partial<Pick<ProjectRepoInventory, "repos" | "selectedProjectRootEntryRelPaths">>;
  selectedProjectRootEntryRelPaths?: readonly string[] | null;
  beforeWriting?: (repoIdWrites: ProjectRepoDiscoveryClaim["repoIdWrites"]) => Promise<void>;
}): Promise<ProjectRepoDiscoveryClaim> {
  if (discovery.projectRootIsGitRepo) return { discovery, inventory: null, repoIdWrites: [] };

  const repoIds = assignRepoIds(discovery.repos, existingInventory?.repos ?? []);
  const repos = discovery.repos.map((repo): ProjectRepoInventoryEntry => {
    const { relPath, displayName, origin, rootCommit, defaultBranch } = repo;
    const repoId = repoIds.get(repo);
    if (!repoId) throw new Error(`Missing repo id for ${relPath}.`);
    return { repoId, relPath, displayName, origin, rootCommit, defaultBranch };
  });
  const unnamed = discovery.repos.filter((repo) => repoIds.get(repo) !== repo.existingRepoId);
  const repoIdWrites = unnamed.map((repo) => ({ relPath: repo.relPath, repoId: repoIds.get(repo)! }));
  await beforeWriting?.(repoIdWrites);
  await mapInParallel(unnamed, (repo) => writeLocalGitConfig(repo.absolutePath, "forgebay.repoId", repoIds.get(repo)!));

  const selected = selectedProjectRootEntryRelPaths ?? existingInventory?.selectedProjectRootEntryRelPaths;
  const inventory: ProjectRepoInventory = {
    version: 1,
    projectRoot: discovery.projectRoot,
    repos,
    ...(selected && { selectedProjectRootEntryRelPaths: [...selected] }),
    skippedRepos: discovery.skippedRepos,
    scannedAt: new Date().toISOString(),
  };
  await writeProjectRepoInventory({ ...inventory, ...kept });
  return { discovery, inventory, repoIdWrites };
}

/** Ids from the inventory come first, then those that the repositories carry. Other repositories get new ones. */
function assignRepoIds(
  repos: readonly DiscoveryRepo[],
  entries: readonly ProjectRepoInventoryEntry[],
): Map<DiscoveryRepo, string> {
  const assigned = new Map<DiscoveryRepo, string>();
  const used = new Set<string>();
  const assign = (repo: DiscoveryRepo, repoId: string) => {
    assigned.set(repo, repoId);
    used.add(repoId);
  };

  // Originals go first: a copied repository carries the same id, and may stand before its original.
  const originals = repos.filter((repo) =>
    entries.some(({ repoId, relPath }) => repoId === repo.existingRepoId && relPath === repo.relPath),
  );
  for (const repo of new Set([...originals, ...repos])) {
    const entry =
      entries.find(({ repoId }) => repoId === repo.existingRepoId) ??
      entries.find(({ relPath }) => relPath === repo.relPath);
    if (entry && !used.has(entry.repoId)) assign(repo, entry.repoId);
  }
  for (const repo of repos) {
    if (assigned.has(repo)) continue;
    const repoId = repo.existingRepoId;
    assign(repo, repoId && !used.has(repoId) ? repoId : randomUUID());
  }
  return assigned;
}

import type { ProjectRepoDiscovery } from "./discover-project-repos.ts";
import type { ProjectRepoInventory } from "./project-repo-inventory.ts";

export interface ProjectRepoDiscoveryClaim {
  discovery: ProjectRepoDiscovery;
  /** Null when the project's root is itself a repository. */
  inventory: ProjectRepoInventory | null;
  /** The repositories whose id was written into their configuration now. */
  repoIdWrites: { relPath: string; repoId: string }[];
}

/** Gives each repository its lasting id and writes the inventory. */
export async function claimProjectRepoDiscovery(_input: {
  discovery: ProjectRepoDiscovery;
  existingInventory: ProjectRepoInventory | null;
  selectedProjectRootEntryRelPaths?: readonly string[] | null;
}): Promise<ProjectRepoDiscoveryClaim> {
  throw new Error("Not built yet.");
}

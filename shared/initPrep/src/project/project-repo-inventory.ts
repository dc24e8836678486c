import type { SkippedRepo } from "./discover-project-repos.ts";

export interface ProjectRepoInventoryEntry {
  repoId: string;
  relPath: string;
  displayName: string;
  origin: string | null;
  rootCommit: string | null;
  defaultBranch: string | null;
}

/** The selected repositories of a project folder that is none itself. */
export interface ProjectRepoInventory {
  version: 1;
  projectRoot: string;
  repos: ProjectRepoInventoryEntry[];
  /** Absent while nobody has chosen. */
  selectedProjectRootEntryRelPaths?: string[];
  skippedRepos: SkippedRepo[];
  scannedAt: string;
}

export function resolveProjectRepoInventoryPath(_projectRoot: string): string {
  throw new Error("Not built yet.");
}

/** Null when it is missing or of no use. */
export async function readProjectRepoInventory(_projectRoot: string): Promise<ProjectRepoInventory | null> {
  throw new Error("Not built yet.");
}

export async function writeProjectRepoInventory(_inventory: ProjectRepoInventory): Promise<void> {
  throw new Error("Not built yet.");
}

export async function removeProjectRepoInventory(_projectRoot: string): Promise<void> {
  throw new Error("Not built yet.");
}

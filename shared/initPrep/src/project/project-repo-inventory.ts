/*
 * Stores which repositories of a project folder were selected, and reads that list back
 * defensively. Writing passes the inventory on as it is. Reading rebuilds it field by field,
 * because the file lies in the project and may hold anything: without a list of repositories the
 * result is null, while a single bad entry costs only itself.
 */
import { isRecord, isTextList, type JsonRecord, readText } from "@orvane/forgebay-core/read-value";
import { isProjectId } from "@orvane/forgebay-core/state-directory";
import { SKIP_REASONS, type SkippedRepo } from "./discover-project-repos.ts";
import { withoutUrlCredentials } from "./git-remote-url.ts";
import { readProjectMetadata, removeProjectMetadata, writeProjectMetadata } from "./project-metadata-file.ts";

const FILE_NAME = "project-repos.json";

export interface ProjectRepoInventoryEntry {
  repoId: string;
  relPath: string;
  displayName: string;
  origin: string | null;
  rootCommit: string | null;
  defaultBranch: string | null;
}

/** The selected repositories of a project folder that isn't a repository itself. */
export interface ProjectRepoInventory {
  version: 1;
  projectRoot: string;
  repos: ProjectRepoInventoryEntry[];
  /** What travels beside the repositories. If this list is missing, the default selection counts. */
  selectedProjectRootEntryRelPaths?: string[];
  skippedRepos: SkippedRepo[];
  scannedAt: string;
}

/** Null if the inventory is missing or invalid. Leaves invalid entries out. */
export async function readProjectRepoInventory(projectRoot: string): Promise<ProjectRepoInventory | null> {
  const record = await readProjectMetadata(projectRoot, FILE_NAME);
  // An empty list passes and gives an inventory without repositories, which differs from null,
  // where there is no inventory.
  if (!record || !Array.isArray(record.repos)) return null;
  const { selectedProjectRootEntryRelPaths: selected, skippedRepos } = record;
  return {
    version: 1,
    projectRoot: readText(record.projectRoot),
    repos: record.repos.filter(isRecord).flatMap(parseEntry),
    ...(isTextList(selected) && { selectedProjectRootEntryRelPaths: selected }),
    skippedRepos: Array.isArray(skippedRepos) ? skippedRepos.filter(isSkippedRepo) : [],
    scannedAt: readText(record.scannedAt),
  };
}

export async function writeProjectRepoInventory(inventory: ProjectRepoInventory): Promise<void> {
  // The target folder comes from the inventory itself, so the file lands in the project that it
  // names.
  await writeProjectMetadata(inventory.projectRoot, FILE_NAME, inventory);
}

export function removeProjectRepoInventory(projectRoot: string): Promise<void> {
  return removeProjectMetadata(projectRoot, FILE_NAME);
}

/**
 * Returns a list of one or none so that flatMap drops invalid entries. For example, relPath "api"
 * with an empty displayName and origin gives displayName "api" and origin null. Credentials in the
 * origin's URL are removed on reading, even if the file holds them.
 */
function parseEntry({ repoId, relPath, ...entry }: JsonRecord): ProjectRepoInventoryEntry[] {
  // The id and the path are required and have no fallback. An empty path is refused, too.
  if (!isProjectId(repoId) || typeof relPath !== "string" || !relPath) return [];
  return [
    {
      repoId,
      relPath,
      displayName: readText(entry.displayName) || relPath,
      origin: withoutUrlCredentials(readText(entry.origin)) || null,
      rootCommit: readText(entry.rootCommit) || null,
      defaultBranch: readText(entry.defaultBranch) || null,
    },
  ];
}

/**
 * A reason outside SKIP_REASONS drops the entry, so later code can rely on the known reasons.
 */
function isSkippedRepo(value: unknown): value is SkippedRepo {
  return isRecord(value) && typeof value.relPath === "string" && SKIP_REASONS.some((reason) => reason === value.reason);
}

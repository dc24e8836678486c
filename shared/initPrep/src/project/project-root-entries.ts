import type { ProjectRepoDiscovery, SkippedRepo } from "./discover-project-repos.ts";

/** A direct entry of a project folder beside its repositories. */
export interface ProjectRootEntry {
  kind: "directory" | "symlink" | "file";
  relPath: string;
  /** Set for a repository that discovery left out. */
  skippedRepoReason: SkippedRepo["reason"] | null;
}

export async function discoverDesktopProjectRootEntries(_input: {
  discovery: ProjectRepoDiscovery;
}): Promise<ProjectRootEntry[]> {
  throw new Error("Not built yet.");
}

export function normalizeDesktopProjectRootEntryRelPaths(_relPaths: unknown): string[] | null {
  throw new Error("Not built yet.");
}

/** The chosen names in the order of `availableEntries`. */
export function resolveDesktopProjectRootEntrySelection(_input: {
  availableEntries: readonly ProjectRootEntry[];
  legacySelectAll?: boolean;
  persistedSelectedRelPaths?: unknown;
  selectedRelPaths?: unknown;
}): string[] {
  throw new Error("Not built yet.");
}

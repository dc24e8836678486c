import type { DiscoveryRepo } from "./discover-project-repos.ts";
import type { ProjectRepoInventoryEntry } from "./project-repo-inventory.ts";

type ChosenRepo = Pick<ProjectRepoInventoryEntry, "relPath" | "repoId">;

/** Finds the repositories of an earlier choice: each by its path, or else by its id, as after a rename. */
export function followChosenRepos(
  chosen: readonly ChosenRepo[],
  repos: readonly Pick<DiscoveryRepo, "existingRepoId" | "relPath">[],
): { foundRelPaths: string[]; missingRelPaths: string[] } {
  const foundRelPaths: string[] = [];
  const missingRelPaths: string[] = [];
  for (const { relPath, repoId } of chosen) {
    const place = repos.some((repo) => repo.relPath === relPath) ? relPath : findRenamed(repoId);
    if (place === null) missingRelPaths.push(relPath);
    else foundRelPaths.push(place);
  }
  return { foundRelPaths, missingRelPaths };

  function findRenamed(repoId: string): string | null {
    const carriers = repos.filter(
      ({ existingRepoId, relPath }) => existingRepoId === repoId && !chosen.some((other) => other.relPath === relPath),
    );
    // Copies have their original's id, and nobody can tell which one is the original.
    return carriers.length === 1 ? carriers[0]!.relPath : null;
  }
}

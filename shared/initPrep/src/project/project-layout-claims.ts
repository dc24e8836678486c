import { asRecord, isRecord } from "@orvane/forgebay-core/read-value";
import { unsetGitConfigIfExactlyMatches } from "./local-git-config.ts";
import { removeProjectMetadataDirIfEmpty } from "./project-metadata-file.ts";
import { removeProjectRepoInventory } from "./project-repo-inventory.ts";
import { readProjectRootMarker, removeProjectRootMarker } from "./project-root-marker.ts";
import type { RepoIdentity } from "./repo-identity.ts";

/** Changes made in a project's folder to claim it, such as ids in Git settings, so that they can be undone. */
export interface ProjectLayoutClaims {
  version: 1;
  projectId: string;
  projectRoot: string;
  rootGitProjectId: { projectId: string; repoRoot: string } | null;
  rootMarker: { projectId: string; projectRoot: string } | null;
  projectRepoInventory: { projectRoot: string } | null;
  repoIdConfigs: { relPath: string; repoId: string; repoRoot: string }[];
}

/** Removes what the stored claims list, unless somebody has changed it since. */
export async function cleanupProjectLayoutClaims({
  claims: stored,
  repo: { projectId },
}: {
  /** As the project's state holds them. */
  claims: unknown;
  repo: Pick<RepoIdentity, "projectId">;
}): Promise<void> {
  const claims = asRecord(stored);
  if (claims?.version !== 1 || claims.projectId !== projectId) return;

  const rootRepo = asRecord(claims.rootGitProjectId);
  if (rootRepo?.projectId === projectId && typeof rootRepo.repoRoot === "string") {
    await unsetGitConfigIfExactlyMatches({ key: "forgebay.projectId", repoRoot: rootRepo.repoRoot, value: projectId });
  }

  const marker = asRecord(claims.rootMarker);
  const ownMarker = marker?.projectId === projectId ? marker : null;
  const repoIds = Array.isArray(claims.repoIdConfigs) ? claims.repoIdConfigs : [];
  const projectRoot = [claims.projectRoot, marker?.projectRoot].find((path) => typeof path === "string");
  if (projectRoot === undefined || !(claims.projectRepoInventory || repoIds.length > 0 || ownMarker)) return;

  const current = await readProjectRootMarker(projectRoot);
  // The folder belongs to another project by now.
  if (current && current.projectId !== projectId) return;
  if (current && ownMarker?.projectRoot === projectRoot) await removeProjectRootMarker(projectRoot);
  for (const { repoId, repoRoot } of repoIds.filter(isRecord)) {
    if (typeof repoId !== "string" || typeof repoRoot !== "string") continue;
    await unsetGitConfigIfExactlyMatches({ key: "forgebay.repoId", repoRoot, value: repoId });
  }
  if (asRecord(claims.projectRepoInventory)?.projectRoot === projectRoot) await removeProjectRepoInventory(projectRoot);
  await removeProjectMetadataDirIfEmpty(projectRoot);
}

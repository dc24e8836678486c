import { basename, dirname } from "node:path";
import type { DiscoveryRepo, SkippedRepo } from "../project/discover-project-repos.ts";
import { normalizeGitRemoteUrl } from "../project/git-remote-url.ts";
import type { ProjectRepoInventory } from "../project/project-repo-inventory.ts";
import { PERSONAL_CAUTION, type ProjectRootEntry } from "../project/project-root-entries.ts";
import { readProjectRootMarker } from "../project/project-root-marker.ts";
import type { RepoIdentity } from "../project/repo-identity.ts";
import type { ProjectContent } from "./select-project-content.ts";

export interface ProjectRepoPreview {
  /** The id that an earlier setup has given the repository, or null. For the project's root, the project's id. */
  repoId: string | null;
  relPath: string;
  displayName: string;
  origin: string | null;
  rootCommit: string | null;
  defaultBranch: string | null;
  linkedWorktree: { mainCheckoutPath: string | null } | null;
  /** Tells people why the repository isn't selected by default. Null if it is. */
  caution: string | null;
}

/** What a project's folder offers, and what a machine would get of it. */
export interface ProjectPreview {
  /** The nearest parent folder that is a project of its own. */
  ancestorProject: { projectId: string; projectRoot: string } | null;
  availableProjectRootEntries: ProjectRootEntry[];
  availableRepos: ProjectRepoPreview[];
  projectId: string;
  projectRoot: string;
  projectRootIsGitRepo: boolean;
  /** The selected repositories. */
  repos: ProjectRepoPreview[];
  selectedRepoRelPaths: string[];
  selectedProjectRootEntryRelPaths: string[];
  skippedRepos: SkippedRepo[];
  inventory: ProjectRepoInventory | null;
  /** Selected repositories that are projects of their own. */
  standaloneChildProjects: { projectId: string; relPath: string }[];
}

export async function buildProjectPreview(
  { available, inventory, rootEntries, selected, selectedRootEntryRelPaths }: ProjectContent,
  projectId: string,
): Promise<ProjectPreview> {
  const { projectRoot, projectRootIsGitRepo } = available;
  const preview = (repo: DiscoveryRepo) => buildProjectRepoPreview(repo, projectId);
  return {
    ancestorProject: await findAncestorProject(projectRoot),
    availableProjectRootEntries: rootEntries,
    availableRepos: available.repos.map(preview),
    projectId,
    projectRoot,
    projectRootIsGitRepo,
    repos: selected.repos.map(preview),
    selectedRepoRelPaths: selected.repos.map(({ relPath }) => relPath),
    selectedProjectRootEntryRelPaths: selectedRootEntryRelPaths,
    skippedRepos: available.skippedRepos,
    inventory,
    standaloneChildProjects: projectRootIsGitRepo ? [] : findStandaloneProjects(selected.repos),
  };
}

/** The record by which later requests identify the project. */
export function buildRepoIdentity(
  { available, selected }: Pick<ProjectContent, "available" | "selected">,
  projectId: string,
  alias: string,
): RepoIdentity {
  const [repo] = selected.repos;
  if (!repo) throw new Error("Project discovery returned no repos.");
  const { defaultBranch, origin } = available.projectRootIsGitRepo ? repo : { defaultBranch: null, origin: null };
  return {
    repoRoot: available.projectRoot,
    projectId,
    folderName: basename(available.projectRoot),
    alias,
    origin,
    normalizedOrigin: origin && normalizeGitRemoteUrl(origin),
    originDefaultBranch: defaultBranch,
    fingerprint: projectId,
  };
}

function buildProjectRepoPreview(repo: DiscoveryRepo, projectId: string): ProjectRepoPreview {
  const { defaultBranch, displayName, existingRepoId, linkedWorktree, origin, relPath, rootCommit } = repo;
  const isRoot = relPath === ".";
  const repoId = isRoot ? projectId : existingRepoId;
  const caution = repo.isPersonal && !isRoot ? PERSONAL_CAUTION : null;
  return { repoId, relPath, displayName, origin, rootCommit, defaultBranch, linkedWorktree, caution };
}

async function findAncestorProject(projectRoot: string): Promise<ProjectPreview["ancestorProject"]> {
  for (let folder = projectRoot; dirname(folder) !== folder; ) {
    folder = dirname(folder);
    const marker = await readProjectRootMarker(folder);
    if (marker) return { projectId: marker.projectId, projectRoot: folder };
  }
  return null;
}

function findStandaloneProjects(repos: readonly DiscoveryRepo[]): ProjectPreview["standaloneChildProjects"] {
  return repos.flatMap(({ existingProjectId: projectId, relPath }) => (projectId ? [{ projectId, relPath }] : []));
}

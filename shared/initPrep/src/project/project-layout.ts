import { join } from "node:path";
import { findEntry } from "../git/find-entry.ts";
import { claimProjectRepoDiscovery } from "./claim-project-repo-discovery.ts";
import {
  assertReposReadable,
  type DiscoveryRepo,
  discoverProjectRepos,
  type ProjectRepoDiscovery,
} from "./discover-project-repos.ts";
import { followChosenRepos } from "./follow-chosen-repos.ts";
import type { PersonalPlaces } from "./personal-places.ts";
import type { ProjectLayoutClaims } from "./project-layout-claims.ts";
import { type ProjectRepoInventory, readProjectRepoInventory } from "./project-repo-inventory.ts";
import {
  applyProjectRepoSelection,
  normalizeSelectedProjectRepoRelPaths,
  resolveSelectedProjectRepoRelPaths,
} from "./project-repo-selection.ts";
import {
  discoverDesktopProjectRootEntries,
  type ProjectRootEntry,
  resolveDesktopProjectRootEntrySelection,
} from "./project-root-entries.ts";
import { readProjectRootMarker, writeGitRootProjectId, writeProjectRootMarker } from "./project-root-marker.ts";
import type { RepoIdentity } from "./repo-identity.ts";

export interface DesktopProjectLayoutRepo {
  repoId: string;
  /** From the project's root; "." for the root itself. */
  relPath: string;
  repoRoot: string;
  displayName: string;
  origin: string | null;
  rootCommit: string | null;
  defaultBranch: string | null;
  /** Keys or passwords may lie there: its untracked files don't travel unless the person chooses them. */
  isPersonal?: boolean;
}

/** The parts of a project's folder that travel, with the ids that are stored in its repositories. */
export interface DesktopProjectLayout {
  projectRoot: string;
  projectRootIsGitRepo: boolean;
  /** The selected repositories. */
  repos: DesktopProjectLayoutRepo[];
  selectedProjectRootEntryRelPaths: string[];
  /** What was chosen before and isn't in the folder now. It counts as chosen again as soon as it is back. */
  missing: { repoRelPaths: string[]; rootEntryRelPaths: string[] };
  /** All that can be selected. */
  availableRepoRelPaths: string[];
  availableProjectRootEntries: ProjectRootEntry[];
  markerClaims: ProjectLayoutClaims;
}

export interface ProjectLayoutSelection {
  selectedProjectRootEntryRelPaths?: unknown;
  selectedRepoRelPaths?: unknown;
}

export interface ProjectLayoutClaimOptions extends ProjectLayoutSelection {
  /** Called before a claim adds anything to the folder, so that even an unfinished claim can be taken back. */
  beforeWriting?: (claims: ProjectLayoutClaims) => Promise<void>;
  /** Whether the folder is a copy that carries the id of its original. It then gets this project's id. */
  isOfOriginal?: (projectId: string) => Promise<boolean>;
  places?: PersonalPlaces;
}

/**
 * Scans the project's folder, and writes the project's id into it if it isn't there yet. If the options contain no
 * selection, the person's last selection counts.
 */
export async function claimDesktopProjectLayout(
  { projectId, repoRoot }: Pick<RepoIdentity, "projectId" | "repoRoot">,
  {
    beforeWriting,
    isOfOriginal = async () => false,
    places,
    selectedProjectRootEntryRelPaths = null,
    selectedRepoRelPaths = null,
  }: ProjectLayoutClaimOptions = {},
): Promise<DesktopProjectLayout> {
  const discovery = await discoverProjectRepos(repoRoot, places);
  const { projectRoot, projectRootIsGitRepo } = discovery;
  const existingInventory = projectRootIsGitRepo ? null : await readProjectRepoInventory(projectRoot);
  const availableEntries = await discoverDesktopProjectRootEntries({ discovery, places });
  const selectedEntries = resolveDesktopProjectRootEntrySelection({
    availableEntries,
    selectedRelPaths: selectedProjectRootEntryRelPaths,
    persistedSelectedRelPaths: existingInventory?.selectedProjectRootEntryRelPaths,
  });
  const chosenRepos = normalizeSelectedProjectRepoRelPaths(selectedRepoRelPaths);
  assertReposReadable(discovery, chosenRepos ?? existingInventory?.repos.map(({ relPath }) => relPath) ?? []);
  const selected = applyProjectRepoSelection({
    discovery,
    ...resolveSelectedProjectRepoRelPaths({ discovery, existingInventory, selectedRepoRelPaths: chosenRepos }),
  });
  if (selected.repos.length === 0) throw new Error("Desktop local prep project has no supported repos.");
  const missing = listMissing(existingInventory, discovery, {
    selectedProjectRootEntryRelPaths,
    selectedRepoRelPaths,
  });

  const markerClaims: ProjectLayoutClaims = {
    version: 1,
    projectId,
    projectRoot,
    rootGitProjectId: null,
    rootMarker: null,
    projectRepoInventory: null,
    repoIdConfigs: [],
  };
  const announce = async (claims: Partial<ProjectLayoutClaims>) => {
    Object.assign(markerClaims, claims);
    await beforeWriting?.(markerClaims);
  };
  const hasId = await hasOwnId(selected, { isChosenAnew: chosenRepos !== null, isOfOriginal, projectId });
  const claim = { announce, hasId, missing, projectId };
  const repos = projectRootIsGitRepo
    ? await claimRootRepo(selected, claim)
    : await claimChildRepos(selected, claim, existingInventory, selectedEntries);
  return {
    projectRoot,
    projectRootIsGitRepo,
    repos,
    selectedProjectRootEntryRelPaths: selectedEntries,
    missing,
    availableRepoRelPaths: discovery.repos.map(({ relPath }) => relPath),
    availableProjectRootEntries: availableEntries,
    markerClaims,
  };
}

/** The prefix that turns paths in a repository into paths from the project's root. */
export function getRepoPathPrefix({ relPath }: Pick<DesktopProjectLayoutRepo, "relPath">): string {
  return relPath === "." ? "" : `${relPath}/`;
}

/** What was selected last and is missing in the folder, unless a new selection replaces it. */
function listMissing(
  last: ProjectRepoInventory | null,
  { projectRoot, repos }: ProjectRepoDiscovery,
  { selectedProjectRootEntryRelPaths, selectedRepoRelPaths }: ProjectLayoutSelection,
): DesktopProjectLayout["missing"] {
  const chosenRepos = selectedRepoRelPaths ? [] : (last?.repos ?? []);
  const chosenEntries = selectedProjectRootEntryRelPaths ? [] : (last?.selectedProjectRootEntryRelPaths ?? []);
  return {
    repoRelPaths: followChosenRepos(chosenRepos, repos).missingRelPaths,
    rootEntryRelPaths: chosenEntries.filter((name) => !findEntry(join(projectRoot, name))),
  };
}

/** Whether the folder already carries the project's id. Throws if it has become another project. */
async function hasOwnId(
  { projectRoot, projectRootIsGitRepo, repos }: ProjectRepoDiscovery,
  {
    isChosenAnew,
    isOfOriginal,
    projectId,
  }: { isChosenAnew: boolean; isOfOriginal(projectId: string): Promise<boolean>; projectId: string },
): Promise<boolean> {
  const readMarkerId = async () => (await readProjectRootMarker(projectRoot))?.projectId;
  const carriedId = projectRootIsGitRepo ? repos[0]!.existingProjectId : await readMarkerId();
  if (carriedId === projectId) return true;
  if (carriedId && !(await isOfOriginal(carriedId))) {
    throw new Error(`Project id changed before setup started. Expected ${projectId}, found ${carriedId}.`);
  }
  // The project began as a plain folder around the chosen repositories, which would now be left out.
  if (projectRootIsGitRepo && !carriedId && !isChosenAnew && (await readMarkerId()) === projectId) {
    throw new Error(
      "The project's folder is a repository of its own now, without those in it. Choose the folder again, or delete its .git.",
    );
  }
  return false;
}

interface Claim extends Pick<DesktopProjectLayout, "missing"> {
  projectId: string;
  /** The folder carries the project's id already. */
  hasId: boolean;
  /** Called with what the claim is about to add to the folder. */
  announce(claims: Partial<ProjectLayoutClaims>): Promise<void>;
}

async function claimRootRepo(
  { projectRoot, repos }: ProjectRepoDiscovery,
  { announce, hasId, projectId }: Claim,
): Promise<DesktopProjectLayoutRepo[]> {
  if (!hasId) {
    await announce({ rootGitProjectId: { projectId, repoRoot: projectRoot } });
    await writeGitRootProjectId(projectRoot, projectId);
  }
  return repos.map((root) => describeRepo(root, projectId, root));
}

async function claimChildRepos(
  discovery: ProjectRepoDiscovery,
  { announce, hasId, missing, projectId }: Claim,
  existingInventory: ProjectRepoInventory | null,
  selectedProjectRootEntryRelPaths: readonly string[],
): Promise<DesktopProjectLayoutRepo[]> {
  const { projectRoot } = discovery;
  const findRepo = (relPath: string) => {
    const repo = discovery.repos.find((candidate) => candidate.relPath === relPath);
    if (!repo) throw new Error(`Desktop local prep could not resolve repo ${relPath}.`);
    return repo;
  };
  const { inventory } = await claimProjectRepoDiscovery({
    discovery,
    existingInventory,
    kept: {
      ...(missing.repoRelPaths.length > 0 && { repos: existingInventory?.repos }),
      ...(missing.rootEntryRelPaths.length > 0 && {
        selectedProjectRootEntryRelPaths: existingInventory?.selectedProjectRootEntryRelPaths,
      }),
    },
    selectedProjectRootEntryRelPaths,
    async beforeWriting(repoIdWrites) {
      if (!hasId || !existingInventory || repoIdWrites.length > 0) {
        await announce({
          rootMarker: hasId ? null : { projectId, projectRoot },
          projectRepoInventory: existingInventory ? null : { projectRoot },
          repoIdConfigs: repoIdWrites.map((write) => ({ ...write, repoRoot: findRepo(write.relPath).absolutePath })),
        });
      }
      if (!hasId) await writeProjectRootMarker({ projectId, projectRoot });
    },
  });
  if (!inventory) throw new Error("Desktop local prep project repo inventory was not written.");
  return inventory.repos.map((repo) => describeRepo(repo, repo.repoId, findRepo(repo.relPath)));
}

function describeRepo(
  repo: Omit<DesktopProjectLayoutRepo, "isPersonal" | "repoId" | "repoRoot">,
  repoId: string,
  { absolutePath: repoRoot, isPersonal }: DiscoveryRepo,
): DesktopProjectLayoutRepo {
  const { relPath, displayName, origin, rootCommit, defaultBranch } = repo;
  return { repoId, relPath, repoRoot, displayName, origin, rootCommit, defaultBranch, isPersonal };
}

/*
 * Stages a project for the machine that will rebuild it: a payload folder for each repository of
 * the layout and, if the project's root is no repository itself, the selected files around them.
 * `createProjectRepoPayloads` first settles the local changes and records the setup artifacts as
 * taken, then stages the repositories and the root's files at the same time. All of them add to
 * the same totals in `repoPayloads` and to the same record of taken paths. The caller gets both
 * back, with a description of each staged repository.
 */
import { homedir } from "node:os";
import { join, relative } from "node:path";
import { ensurePrivateFolder } from "@orvane/forgebay-core/private-file";
import { runTogether } from "@orvane/forgebay-core/run-together";
import { assertOwnHistory } from "../git/assert-own-history.ts";
import { findEntry } from "../git/find-entry.ts";
import { locateGitDir } from "../git/locate-git-dir.ts";
import type { DirtyWorktreeState } from "../git/path-preview.ts";
import type { GitSigningDecision } from "../git-access/git-signing-decision.ts";
import { buildRepoSshSetupForLayoutRepo, type RepoSshSetup } from "../git-access/repo-ssh-setup.ts";
import type { GitHeadInfo } from "../local-work/dirty-worktree.ts";
import { nameRepo } from "../local-work/left-here.ts";
import { type LocalWork, readLocalWork, streamPlainFolder } from "../local-work/local-work.ts";
import { findUnticked } from "../local-work/untracked-defaults.ts";
import { normalizeRepoRelativePath, shouldCopyDesktopInitPath } from "../project/copy-rules.ts";
import { mapInParallel } from "../project/map-in-parallel.ts";
import {
  type DesktopProjectLayout,
  type DesktopProjectLayoutRepo,
  getRepoPathPrefix,
} from "../project/project-layout.ts";
import { type AggregateRepoPayloadState, createAggregateRepoPayloadState } from "./aggregate-repo-payload-state.ts";
import { createAuthorKeeper } from "./create-author-keeper.ts";
import { createEntryCopier } from "./create-entry-copier.ts";
import { LFS_MANIFEST_PATH } from "./create-lfs-worktree-payloads.ts";
import { createRepoPayloads, type LocalChangeOptions } from "./create-repo-payloads.ts";
import { type LeftOutFiles, NOTHING_LEFT_OUT } from "./find-left-out-files.ts";
import { walkPayloadEntries } from "./payload-entries.ts";
import {
  createProjectPayloadOwnership,
  createRepoPayloadOwnership,
  type ProjectPayloadOwnership,
} from "./payload-ownership.ts";

/** What a machine reads to rebuild one repository. Paths begin at the bundle's root. */
export interface InnerBundleProjectRepo {
  defaultBranch: string | null;
  displayName: string;
  /** The repository's path on this computer. */
  localRepoRoot: string;
  /**
   * Null if the repository has no files that Git LFS manages. Otherwise it begins with
   * `payloadPath`, as in `repos/api/lfs-worktree/manifest.json`.
   */
  lfsWorktreeManifestPath: string | null;
  origin: string | null;
  payloadPath: string;
  relPath: string;
  repoHead: GitHeadInfo;
  repoId: string;
  repoSshSetup: RepoSshSetup;
  gitSigningSetup: GitSigningDecision | null;
  rootCommit: string | null;
}

export interface ProjectRepoPayloads {
  projectRepos: InnerBundleProjectRepo[];
  /** The project's files that already travel, in these payloads or as setup artifacts. Later payloads omit them. */
  projectPayloadOwnership: ProjectPayloadOwnership;
  repoPayloads: AggregateRepoPayloadState;
}

/** Stages the selected repositories, and the selected files outside them. */
export async function createProjectRepoPayloads({
  dirtyWorktree: { copyLocalChanges, copyUntrackedIndependently = false, localWork: knownWork },
  gitSigningSetup,
  homeDir = homedir(),
  leftOut = NOTHING_LEFT_OUT,
  projectLayout,
  repoSshSetup,
  setupArtifactProjectPaths = [],
  stagingRoot,
  ...untracked
}: Pick<LocalChangeOptions, "addedFiles" | "includeUntrackedArchives" | "untrackedExclusionMatcher"> & {
  dirtyWorktree: Pick<DirtyWorktreeState, "copyLocalChanges"> & {
    copyUntrackedIndependently?: boolean;
    /** The changes that the person has seen and decided on. Listed again if missing. */
    localWork?: LocalWork;
  };
  gitSigningSetup: GitSigningDecision | null;
  homeDir?: string;
  leftOut?: LeftOutFiles;
  projectLayout: ProjectLayout;
  repoSshSetup: RepoSshSetup | null;
  /** The files that travel as setup artifacts instead, by their paths from the project's root. */
  setupArtifactProjectPaths?: readonly string[];
  stagingRoot: string;
}): Promise<ProjectRepoPayloads> {
  // Anything but a plain `true`, such as a missing value, means that local changes stay here.
  const options = { ...untracked, copyLocalChanges: copyLocalChanges === true, copyUntrackedIndependently };
  // Work that is passed in needs an entry for the `relPath` of each repository in the layout,
  // because `stageRepo` looks it up without a fallback.
  const localWork = knownWork ?? (await readLocalWork(projectLayout));
  const projectPayloadOwnership = createProjectPayloadOwnership();
  const repoPayloads = createAggregateRepoPayloadState();
  // This has to come before the staging below, which asks the record before it copies a file of
  // the project's root. Added later, an artifact could travel twice, once in its unedited form.
  for (const path of setupArtifactProjectPaths) projectPayloadOwnership.add(path);
  const { excludedPaths: unticked } = findUnticked(untracked.untrackedExclusionMatcher);
  // Keeps the paths that were unticked but are no longer on disk, for instance because a folder
  // was renamed after the choice. The exclusion no longer covers its files under the new name, so
  // the result reports it.
  repoPayloads.leftHere.gone = unticked.filter((path) => !findEntry(join(projectLayout.projectRoot, path)));
  const keepAuthor = await createAuthorKeeper(homeDir);
  const [projectRepos] = await runTogether(
    () => mapInParallel(projectLayout.repos, stageRepo),
    async () => {
      // A root that is a repository brings its files in its own payload.
      if (projectLayout.projectRootIsGitRepo) return;
      await createProjectRootPayloads({ leftOut, projectLayout, projectPayloadOwnership, repoPayloads, stagingRoot });
    },
  );
  return { projectRepos, projectPayloadOwnership, repoPayloads };

  async function stageRepo(layoutRepo: DesktopProjectLayoutRepo): Promise<InnerBundleProjectRepo> {
    const { defaultBranch, displayName, origin, relPath, repoId, repoRoot, rootCommit } = layoutRepo;
    const payloadPath = projectLayout.projectRootIsGitRepo ? "repo" : `repos/${relPath}`;
    const displayPrefix = getRepoPathPrefix(layoutRepo);
    const ownership = createRepoPayloadOwnership();
    // The repository's record uses paths from its own root. With the prefix `api/`, the artifact
    // `api/.env` is added as `.env`, while `root.env` belongs to no part of this repository and is
    // skipped.
    for (const path of setupArtifactProjectPaths) {
      if (path.startsWith(displayPrefix)) ownership.add(path.slice(displayPrefix.length));
    }
    // Runs before the payload folder is made and before anything is read into it, so a repository
    // that is refused here leaves nothing in the bundle.
    await assertOwnHistory({ folder: projectLayout.projectRoot, gitDir: locateGitDir(repoRoot).commonDir });
    const payloadRoot = await ensurePrivateFolder(join(stagingRoot, payloadPath));
    const name = nameRepo(layoutRepo);
    const repo = { displayPrefix, keepAuthor, leftOut, name, ownership, payloadRoot, repoRoot, totals: repoPayloads };
    const { hasLfsManifest, repoHead } = await createRepoPayloads(repo, localWork.get(relPath)!, options);
    // Adds what this repository has staged to the project's record, where its file `new` is then
    // known as `api/new`.
    projectPayloadOwnership.addRepoOwnership({ repoPayloadOwnership: ownership, repoRelPath: relPath });
    return {
      defaultBranch,
      displayName,
      localRepoRoot: repoRoot,
      lfsWorktreeManifestPath: hasLfsManifest ? `${payloadPath}/${LFS_MANIFEST_PATH}` : null,
      origin,
      payloadPath,
      relPath,
      repoHead,
      repoId,
      repoSshSetup: buildRepoSshSetupForLayoutRepo({ layoutRepo, repoSshSetup }),
      gitSigningSetup,
      rootCommit,
    };
  }
}

type ProjectLayout = Pick<
  DesktopProjectLayout,
  "projectRoot" | "projectRootIsGitRepo" | "repos" | "selectedProjectRootEntryRelPaths"
>;

/**
 * Copies the selected files outside the repositories, and marks them as taken. Leaves out setup artifacts, which travel
 * separately: the machine gets them as the person has edited them.
 */
async function createProjectRootPayloads({
  leftOut,
  projectLayout: { projectRoot, selectedProjectRootEntryRelPaths },
  projectPayloadOwnership,
  repoPayloads,
  stagingRoot,
}: Pick<ProjectRepoPayloads, "projectPayloadOwnership" | "repoPayloads"> & {
  leftOut: LeftOutFiles;
  projectLayout: ProjectLayout;
  stagingRoot: string;
}): Promise<void> {
  const copyEntry = createEntryCopier({
    destinationPath: await ensurePrivateFolder(join(stagingRoot, "project-root/files")),
    inventoryAccumulator: repoPayloads.repositoryInventoryAccumulator,
    inventoryDisplayPath: "",
    inventoryKind: "file",
    leftOut,
  });
  for (const name of selectedProjectRootEntryRelPaths) {
    const candidatePath = join(projectRoot, name);
    if (!(await shouldCopyDesktopInitPath({ candidatePath, sourceRoot: projectRoot }))) continue;
    const isPlain = (folder: string) => !findEntry(join(folder, ".git"));
    for await (const { path, type } of walkPayloadEntries(candidatePath, projectRoot, isPlain)) {
      // A folder with a `.git` entry, be it a folder or a file, is a repository inside the
      // selected entry. Its files come from `streamPlainFolder` instead of the walk. The selected
      // entry itself is exempt and is handled like any other folder.
      const isNestedRepo = type.isDirectory() && path !== candidatePath && !isPlain(path);
      if (isNestedRepo) await copyNestedRepo(path);
      else copyUnlessTaken(path, !type.isDirectory());
    }
  }

  async function copyNestedRepo(folder: string): Promise<void> {
    let travels = false;
    await streamPlainFolder(folder, (file) => {
      // The call has to stand on the left of `||`. The other way round, the first copied file
      // would make `travels` true, and the remaining files would never be copied.
      travels = copyUnlessTaken(join(folder, file), true) || travels;
    });
    // The folder is reported only if at least one of its files was copied here, not if all were
    // taken already or left out.
    if (travels) repoPayloads.leftHere.nested.push(normalizeRepoRelativePath(relative(projectRoot, folder)));
  }

  /** Returns whether it has copied something. */
  function copyUnlessTaken(path: string, isFile: boolean): boolean {
    const relativePath = relative(projectRoot, path);
    if (projectPayloadOwnership.has(relativePath)) return false;
    const sizeBytes = copyEntry({ path, relativePath });
    // A null size means that nothing was copied and adds 0. Nothing is awaited between reading and
    // writing the total, so repositories that are staged at the same time can't overwrite this
    // sum.
    repoPayloads.committedGitBytes += sizeBytes ?? 0;
    // Folders aren't recorded, since a copied folder says nothing about whether the files in it
    // travel.
    if (isFile) projectPayloadOwnership.add(relativePath);
    return sizeBytes !== null;
  }
}

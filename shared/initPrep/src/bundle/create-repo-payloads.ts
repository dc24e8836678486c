import { join } from "node:path";
import { runTogether } from "@orvane/forgebay-core/run-together";
import { copyRepositoryGitMetadata } from "../git/copy-git-metadata.ts";
import { inspectGit } from "../git/inspection-git.ts";
import { locateGitDir } from "../git/locate-git-dir.ts";
import { readIndexFacts } from "../git/read-index-facts.ts";
import { type LeftOut, readStashes, type Stashes } from "../git/read-stashes.ts";
import { MAX_LIST_BYTES } from "../git/run-command.ts";
import { captureShallowBoundary } from "../git/shallow-history.ts";
import { chooseWork, type WorkDecisions } from "../local-work/choose-work.ts";
import { type GitHeadInfo, readGitHeadInfo } from "../local-work/dirty-worktree.ts";
import type { FolderWork } from "../local-work/local-work.ts";
import { mapInParallel } from "../project/map-in-parallel.ts";
import { copyUntrackedFiles } from "./copy-untracked-files.ts";
import { createCommittedBundle } from "./create-committed-bundle.ts";
import { createLfsWorktreePayloads } from "./create-lfs-worktree-payloads.ts";
import { directorySize } from "./directory-size.ts";
import { findLeftOutOfHistory } from "./find-left-out-of-history.ts";
import type { RepoPayload } from "./repo-payload.ts";
import { streamTrackedPaths } from "./stream-tracked-paths.ts";
import { writeDirtyPayloads } from "./write-dirty-payloads.ts";

export interface LocalChangeOptions extends WorkDecisions {
  /** Whether the person decides on untracked files separately from the other local changes. */
  copyUntrackedIndependently: boolean;
}

/** Stages one repository so that a machine can rebuild it: history, settings and local changes. */
export async function createRepoPayloads(
  repo: RepoPayload,
  /** The changes that the person has decided on. */
  work: readonly FolderWork[],
  options: LocalChangeOptions,
): Promise<{ hasLfsManifest: boolean; repoHead: GitHeadInfo }> {
  const repoHead = await readGitHeadInfo(repo.repoRoot);
  const headCommit = repoHead.commit;
  const leftOut = findLeftOutOfHistory(repo, options);
  const history = headCommit
    ? {
        headCommit,
        shallowFile: await captureShallowBoundary(repo),
        stashes: await findStashes(repo, leftOut),
      }
    : null;
  const isLeftOut = (path: string) => repo.leftOut.has(join(repo.repoRoot, path));
  const chosen = chooseWork(work, { ...options, displayPrefix: repo.displayPrefix, isLeftOut });
  for (const [path, way] of chosen)
    if (way === "unticked") repo.totals.leftHere.unticked.push(repo.displayPrefix + path);
  const [hasLfsManifest] = await runTogether(
    () => createLfsWorktreePayloads(repo, work, chosen),
    () => stageMetadata(repo, history?.stashes ?? null, leftOut),
    async () => {
      // First, since in a partial clone this fetches the objects on which the local changes build.
      if (history) await stageHistory(repo, history);
      // First, since it takes the untracked files that would otherwise travel as local changes.
      else await stageUnbornFiles(repo, work, options);
      await writeDirtyPayloads({ ...options, chosen, repo, headCommit, work });
    },
  );
  // Leaves out repositories with patches: `writePatches` has already marked their tracked files as taken. Marking again
  // would include files that were added to git only after that, but those travel as untracked files.
  const others = work.filter(
    ({ kind }) => kind === "submodule" || (kind === "repository" && history && !options.copyLocalChanges),
  );
  await mapInParallel(others, (folder) => takeCommitted(repo, folder));
  return { hasLfsManifest, repoHead };
}

/** Marks only the committed files as taken. Others may still travel in folders that the person chose in the review. */
async function takeCommitted({ ownership }: RepoPayload, { added, folder, prefix }: FolderWork): Promise<void> {
  const { submodules } = await readIndexFacts(folder);
  const others = new Set([...added, ...submodules.map((path) => prefix + path)]);
  await streamTrackedPaths(folder, (path) => {
    if (!others.has(prefix + path)) ownership.add(prefix + path);
  });
}

async function findStashes({ name, repoRoot, totals }: RepoPayload, leftOut: LeftOut): Promise<Stashes> {
  const stashes = await readStashes({
    git: (args, input) => inspectGit(repoRoot, args, { input, maxBuffer: MAX_LIST_BYTES }),
    gitDir: locateGitDir(repoRoot).commonDir,
    leftOut,
  });
  if (stashes.stayHere) totals.leftHere.stashes.push(name);
  return stashes;
}

async function stageHistory(
  repo: RepoPayload,
  history: { headCommit: string; shallowFile: string; stashes: Stashes },
): Promise<void> {
  const { displayPrefix, totals } = repo;
  const sizeBytes = await createCommittedBundle({ ...repo, ...history });
  totals.committedGitBytes += sizeBytes;
  totals.repositoryInventoryAccumulator.addInventoryFile({
    kind: "git_bundle",
    label: "Committed Git bundle",
    path: `${displayPrefix}committed.git.bundle`,
    sizeBytes,
  });
}

/** Stages a repository whose current branch has no commit. Its files travel, but not its other branches. */
async function stageUnbornFiles(
  repo: RepoPayload,
  work: readonly FolderWork[],
  { copyUntrackedIndependently, includeUntrackedArchives, untrackedExclusionMatcher }: LocalChangeOptions,
): Promise<void> {
  if (copyUntrackedIndependently && !includeUntrackedArchives) return;
  const sizeBytes = await copyUntrackedFiles({
    destinationRoot: join(repo.payloadRoot, "unborn-files"),
    // Submodules are left out, as they have commits.
    folders: work.filter(({ kind }) => kind === "repository"),
    inventoryAccumulator: repo.totals.repositoryInventoryAccumulator,
    repo,
    untrackedExclusionMatcher,
  });
  repo.totals.committedGitBytes += sizeBytes;
}

/** `stashes` is null if the current branch has no commit. */
async function stageMetadata(
  { displayPrefix, keepAuthor, payloadRoot, repoRoot, totals }: RepoPayload,
  stashes: Stashes | null,
  leftOut: LeftOut,
): Promise<void> {
  const metadataRoot = join(payloadRoot, "git-metadata");
  const withoutStashes = await copyRepositoryGitMetadata({
    stashes: stashes?.commits ?? null,
    leftOut,
    repoRoot,
    metadataRoot,
  });
  await keepAuthor({ metadataRoot, repoRoot });
  totals.leftHere.stashes.push(...withoutStashes.map((path) => displayPrefix + path));
  const sizeBytes = directorySize(metadataRoot);
  totals.gitMetadataBytes += sizeBytes;
  totals.repositoryInventoryAccumulator.addInventoryFile({
    kind: "metadata",
    label: "Repository Git metadata",
    path: `${displayPrefix}git-metadata`,
    sizeBytes,
  });
}

import {
  buildDirtyWorktreeState,
  createPathPreviewAccumulator,
  DEFAULT_GIT_PATH_PREVIEW_LIMIT,
  type DirtyWorktreeState,
  type PathPreviewAccumulator,
} from "../git/path-preview.ts";
import { readHeadCommit, readSymbolicRef } from "../git/read-symbolic-ref.ts";
import { streamGitNullSeparatedPaths, summarizeGitNullSeparatedPaths } from "../git/stream-git-paths.ts";
import { mapInParallel } from "../project/map-in-parallel.ts";
import { type DesktopProjectLayoutRepo, getRepoPathPrefix } from "../project/project-layout.ts";
import { buildDefaultExcludeArgs, findSourceFolders } from "./find-collapsed-folders.ts";
import { UNTRACKED_FILES } from "./read-untracked-tree.ts";
import { isNestedRepoEntry, isRepoInitArtifactPath } from "./untracked-defaults.ts";

export interface GitHeadInfo {
  branch: string | null;
  commit: string | null;
}

/** The local changes of one repository. */
export async function readDirtyWorktreeState(
  repoRoot: string,
  copyLocalChanges: boolean | null,
  { isPersonal = false, untrackedFiles }: { isPersonal?: boolean; untrackedFiles?: PathPreviewAccumulator } = {},
): Promise<DirtyWorktreeState> {
  const [changes, untracked] = await Promise.all([
    summarizeChanges(repoRoot),
    untrackedFiles ?? (isPersonal ? createPathPreviewAccumulator() : summarizeUntrackedFiles(repoRoot)),
  ]);
  return buildDirtyWorktreeState({ copyLocalChanges, ...changes, untracked });
}

async function summarizeUntrackedFiles(repoRoot: string) {
  const excludeArgs = buildDefaultExcludeArgs(await findSourceFolders(repoRoot));
  return summarizeGitNullSeparatedPaths(repoRoot, [...UNTRACKED_FILES, ...excludeArgs], {
    filterPath: (path) => !isRepoInitArtifactPath(path) && !isNestedRepoEntry(path),
  });
}

/** What is staged, and what has changed since. */
async function summarizeChanges(repoRoot: string) {
  const [staged, unstaged] = [createPathPreviewAccumulator(), createPathPreviewAccumulator()];
  // To tell renamed files, git would compare contents, which a partial clone may lack.
  const query = ["status", "--porcelain", "--untracked-files=no", "--no-renames"];
  await streamGitNullSeparatedPaths(repoRoot, query, {
    onPath(entry) {
      const path = entry.slice(3);
      if (isRepoInitArtifactPath(path)) return;
      if (entry[0] !== " ") staged.add(path);
      if (entry[1] !== " ") unstaged.add(path);
    },
  });
  return { staged, unstaged };
}

/** The local changes of all selected repositories; their paths begin at the project's root. */
export async function readProjectDirtyWorktreeState(
  layout: { repos: readonly Pick<DesktopProjectLayoutRepo, "isPersonal" | "relPath" | "repoRoot">[] },
  copyLocalChanges: boolean | null,
): Promise<DirtyWorktreeState> {
  return sumUpLocalChanges(await readLocalChanges(layout), copyLocalChanges);
}

/** The local changes of each selected repository, by its path from the project's root. */
export async function readLocalChanges(
  { repos }: { repos: readonly Pick<DesktopProjectLayoutRepo, "isPersonal" | "relPath" | "repoRoot">[] },
  /** By the same paths, where they have just been listed. */
  untrackedFiles?: ReadonlyMap<string, PathPreviewAccumulator>,
): Promise<LocalChanges> {
  const read = async ({ isPersonal, relPath, repoRoot }: (typeof repos)[number]) => {
    const known = { isPersonal, untrackedFiles: untrackedFiles?.get(relPath) };
    return [relPath, await readDirtyWorktreeState(repoRoot, null, known)] as const;
  };
  return new Map(await mapInParallel(repos, read));
}

export type LocalChanges = ReadonlyMap<string, DirtyWorktreeState>;

export function sumUpLocalChanges(changes: LocalChanges, copyLocalChanges: boolean | null): DirtyWorktreeState {
  const states = [...changes].map(([relPath, state]) => ({ prefix: getRepoPathPrefix({ relPath }), state }));
  const sum = (key: "stagedPathCount" | "unstagedPathCount" | "untrackedPathCount") =>
    states.reduce((total, { state }) => total + state[key], 0);
  const join = (key: "stagedPathPreview" | "unstagedPathPreview" | "untrackedPathPreview") =>
    states
      .flatMap(({ prefix, state }) => state[key].map((path) => prefix + path))
      .slice(0, DEFAULT_GIT_PATH_PREVIEW_LIMIT);

  const combined = {
    copyLocalChanges,
    stagedPathCount: sum("stagedPathCount"),
    unstagedPathCount: sum("unstagedPathCount"),
    untrackedPathCount: sum("untrackedPathCount"),
    stagedPathPreview: join("stagedPathPreview"),
    unstagedPathPreview: join("unstagedPathPreview"),
    untrackedPathPreview: join("untrackedPathPreview"),
    pathPreviewLimit: DEFAULT_GIT_PATH_PREVIEW_LIMIT,
  };
  const shown =
    combined.stagedPathPreview.length + combined.unstagedPathPreview.length + combined.untrackedPathPreview.length;
  const count = combined.stagedPathCount + combined.unstagedPathCount + combined.untrackedPathCount;
  return { ...combined, pathPreviewTruncated: count > shown };
}

/** Null for what a repository doesn't have: a branch while its HEAD is detached, a commit at its start. */
export async function readGitHeadInfo(repoRoot: string): Promise<GitHeadInfo> {
  const branch = await readSymbolicRef(repoRoot, "HEAD");
  const commit = await readHeadCommit(repoRoot, branch);
  // Git's own short form is longer where a tag has the same name.
  return { branch: branch?.replace(/^refs\/heads\//, "") ?? null, commit };
}

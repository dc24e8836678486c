/*
 * Turns the local work of one or more repositories into a single summary, and reads where HEAD
 * points. Both readers of changes end in `sumUpLocalWork`, which needs no git and can also take
 * work that was read before. Counts stay complete, while the previews are cut to a common limit.
 */
import { DEFAULT_GIT_PATH_PREVIEW_LIMIT, type DirtyWorktreeState } from "../git/path-preview.ts";
import { readHeadCommit, readSymbolicRef } from "../git/read-symbolic-ref.ts";
import { getRepoPathPrefix } from "../project/project-layout.ts";
import { type LocalWork, readLocalWork } from "./local-work.ts";

export interface GitHeadInfo {
  branch: string | null;
  commit: string | null;
}

/** The local changes of one repository. */
export async function readDirtyWorktreeState(
  repoRoot: string,
  copyLocalChanges: boolean | null,
): Promise<DirtyWorktreeState> {
  // With "." as its place in the project, the repository's paths get no folder in front.
  return readProjectDirtyWorktreeState({ repos: [{ relPath: ".", repoRoot }] }, copyLocalChanges);
}

/** The local changes of all selected repositories; their paths begin at the project's root. */
export async function readProjectDirtyWorktreeState(
  layout: Parameters<typeof readLocalWork>[0],
  copyLocalChanges: boolean | null,
): Promise<DirtyWorktreeState> {
  return sumUpLocalWork(await readLocalWork(layout), copyLocalChanges);
}

/**
 * Adds up the summaries of all folders in all repositories. `copyLocalChanges` is passed through
 * and changes no count.
 */
export function sumUpLocalWork(work: LocalWork, copyLocalChanges: boolean | null): DirtyWorktreeState {
  const states = [...work].flatMap(([relPath, folders]) =>
    folders.map(({ prefix, summary }) => ({ prefix: getRepoPathPrefix({ relPath }) + prefix, state: summary })),
  );
  // Adds the counts themselves, not the lengths of the previews, which may be cut already.
  const sum = (key: "stagedPathCount" | "unstagedPathCount" | "untrackedPathCount") =>
    states.reduce((total, { state }) => total + state[key], 0);
  // The limit holds for each of the three lists, not for their sum. Paths keep the order of the
  // repositories, so an early one with many changes can crowd out the later ones.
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
  // Comparing totals also notices paths that a folder's own preview had dropped before the lists
  // were joined. With 130 untracked files and 100 shown, this is true.
  return { ...combined, pathPreviewTruncated: count > shown };
}

/** `branch` is null while HEAD is detached, `commit` before the first commit. */
export async function readGitHeadInfo(repoRoot: string): Promise<GitHeadInfo> {
  // The full name, such as "refs/heads/main", goes to `readHeadCommit`; the prefix is removed only
  // for the result.
  const branch = await readSymbolicRef(repoRoot, "HEAD");
  const commit = await readHeadCommit(repoRoot, branch);
  // Not git's own short form, which begins with "heads/" if a tag has the same name.
  return { branch: branch?.replace(/^refs\/heads\//, "") ?? null, commit };
}

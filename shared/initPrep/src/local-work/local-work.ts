import { join } from "node:path";
import { assertInRepository } from "../git/assert-in-repository.ts";
import { findEntry } from "../git/find-entry.ts";
import { isBehindLink } from "../git/is-behind-link.ts";
import {
  buildDirtyWorktreeState,
  createPathPreviewAccumulator,
  type DirtyWorktreeState,
  type PathPreviewAccumulator,
} from "../git/path-preview.ts";
import { readIndexFacts } from "../git/read-index-facts.ts";
import { streamGitNullSeparatedPaths } from "../git/stream-git-paths.ts";
import type { OnEntry } from "../git/stream-null-separated-command.ts";
import { mapInParallel } from "../project/map-in-parallel.ts";
import { type DesktopProjectLayoutRepo, getRepoPathPrefix } from "../project/project-layout.ts";
import { buildDefaultExcludeArgs, findSourceFolders } from "./find-collapsed-folders.ts";
import { isNestedRepoEntry, isRepoInitArtifactPath, UNTRACKED_FILES } from "./untracked-defaults.ts";
import { listWorkingFolders, type WorkingFolder } from "./working-folders.ts";

/**
 * The uncommitted work of one working folder. New files are only counted: there may be very many, and they are listed
 * again when they are copied. Plain data, since it goes to a worker thread.
 */
export interface FolderWork extends WorkingFolder {
  /**
   * Tracked files that differ from the last commit, also deleted ones. These paths, and those in `added` and `hidden`,
   * begin at the repository's root.
   */
  changed: string[];
  /** Those in `changed` that the last commit doesn't have. */
  added: string[];
  /** Tracked files whose changes git is told to ignore (`skip-worktree`, `assume-unchanged`), changed or not. */
  hidden: string[];
  /** The number of changed and new files, and some of their paths, relative to the folder. */
  summary: DirtyWorktreeState;
}

/** Keyed by the repositories' paths from the project's root. */
export type LocalWork = ReadonlyMap<string, readonly FolderWork[]>;

type Repo = Pick<DesktopProjectLayoutRepo, "isPersonal" | "relPath" | "repoRoot">;

/** The new files of each working folder, keyed by the folder's prefix from the project's root. */
export type UntrackedFiles = Map<string, PathPreviewAccumulator>;

/** Lists the uncommitted work of the selected repositories. */
export async function readLocalWork(
  { repos }: { repos: readonly Repo[] },
  /** Given if they have just been listed, to save listing them again. */
  untrackedFiles?: UntrackedFiles,
): Promise<LocalWork> {
  const read = async (repo: Repo) => {
    const folders = await listWorkingFolders(repo.repoRoot);
    const readFolder = async (folder: WorkingFolder): Promise<FolderWork> => {
      const known = untrackedFiles?.get(getRepoPathPrefix(repo) + folder.prefix);
      const [{ added, changed, staged, unstaged }, hidden, untracked] = await Promise.all([
        listChangedFiles(folder),
        listHiddenFiles(folder),
        known ?? (repo.isPersonal ? createPathPreviewAccumulator() : countNewFiles(folder)),
      ]);
      const addPrefix = (path: string) => folder.prefix + path;
      return {
        ...folder,
        changed: changed.map(addPrefix),
        added: added.map(addPrefix),
        hidden: hidden.map(addPrefix),
        summary: buildDirtyWorktreeState({ copyLocalChanges: null, staged, unstaged, untracked }),
      };
    };
    return [repo.relPath, await mapInParallel(folders, readFolder)] as const;
  };
  return new Map(await mapInParallel(repos, read));
}

/** Lists staged and unstaged changes. For a submodule, lists only a new commit: its files belong to its own folder. */
export async function listChangedFiles({ folder, kind }: WorkingFolder) {
  const [staged, unstaged] = [createPathPreviewAccumulator(), createPathPreviewAccumulator()];
  const changed: string[] = [];
  const added: string[] = [];
  // To detect renamed files, git would compare contents, which a partial clone may lack.
  const query = ["status", "--porcelain", "--untracked-files=no", "--no-renames", "--ignore-submodules=dirty"];
  const onPath = (entry: string) => {
    const path = entry.slice(3);
    // No payload can carry a deletion in a submodule: the file is there again on the machine.
    if (isRepoInitArtifactPath(path) || (kind === "submodule" && /^(?:.D|D )/.test(entry))) return;
    changed.push(path);
    // Also files added with `--intent-to-add`, or by the other side of a merge.
    if (/^(?:A[^AU]|[ U]A)/.test(entry)) added.push(path);
    if (entry[0] !== " ") staged.add(path);
    if (entry[1] !== " ") unstaged.add(path);
  };
  // The machine gets no commits of a plain folder: all its files are new.
  if (kind !== "plain") await streamGitNullSeparatedPaths(folder, query, { onPath });
  return { added, changed, staged, unstaged };
}

/** Lists the tracked files whose changes git is told to ignore. People do that to files with their own passwords. */
export async function listHiddenFiles({ folder }: WorkingFolder): Promise<string[]> {
  const { hidden } = await readIndexFacts(folder);
  return hidden.filter(
    (path) => !isRepoInitArtifactPath(path) && !isBehindLink(folder, path) && findEntry(join(folder, path)),
  );
}

/** Lists the files that don't come with the commits, and untracked nested repositories with "/" at the end. */
export async function streamNewFiles(
  { folder, kind, prefix }: WorkingFolder,
  args: readonly string[],
  onFile: OnEntry,
): Promise<void> {
  const query = kind === "plain" ? [...UNTRACKED_FILES, "--cached"] : UNTRACKED_FILES;
  let last = "";
  await streamGitNullSeparatedPaths(folder, [...query, ...args], {
    onPath(path) {
      if (isRepoInitArtifactPath(path)) return;
      if (kind === "repository") return onFile(path);
      assertInRepository(prefix + path);
      // Git lists a path behind a link if it only reads the index, or if `core.worktree` names another folder.
      if (isBehindLink(folder, path)) return;
      // Skips repetitions: during a merge, git lists a file once for each version. In a plain folder, also skips files
      // that are deleted, and submodules, which are working folders of their own.
      const isListed = path === last || (kind === "plain" && !isNestedRepoEntry(path) && !isFileThere(path));
      last = path;
      return isListed ? undefined : onFile(path);
    },
  });

  function isFileThere(path: string): boolean {
    // A file whose name isn't Unicode can't be looked up. It counts as there, so that copying it reports the problem.
    return path.includes("\ufffd") || findEntry(join(folder, path))?.isDirectory() === false;
  }
}

/**
 * Lists the files of a repository that travels as a plain folder, with those of all repositories in it. Leaves out
 * ignored files, since most secrets are among them, and the folders that are left out by default.
 */
export async function streamPlainFolder(root: string, onFile: OnEntry): Promise<void> {
  for (const folder of await listWorkingFolders(root, "plain")) {
    const args = buildDefaultExcludeArgs(await findSourceFolders(folder.folder));
    await streamNewFiles(folder, args, (path) => {
      const place = folder.prefix + path;
      return isNestedRepoEntry(path)
        ? streamPlainFolder(join(root, place), (file) => onFile(place + file))
        : onFile(place);
    });
  }
}

/** Lists the files that were added to git since the last commit, as paths relative to the project's root. */
export function listAddedFiles(work: LocalWork): string[] {
  return [...work].flatMap(([relPath, folders]) =>
    folders.flatMap(({ added }) => added.map((path) => getRepoPathPrefix({ relPath }) + path)),
  );
}

async function countNewFiles(folder: WorkingFolder): Promise<PathPreviewAccumulator> {
  const files = createPathPreviewAccumulator();
  const args = buildDefaultExcludeArgs(await findSourceFolders(folder.folder));
  await streamNewFiles(folder, args, (path) => {
    if (!isNestedRepoEntry(path)) files.add(path);
  });
  return files;
}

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
 * What the commits of one working folder don't have. Its new files are only counted: there may be very many, and they are
 * listed again when they are copied. Plain data.
 */
export interface FolderWork extends WorkingFolder {
  /** Tracked files that aren't as the last commit has them, also deleted ones. From the repository's root, as are all. */
  changed: string[];
  /** Those of them that the last commit doesn't have. */
  added: string[];
  /** Tracked files whose changes git is told to pass over, changed or not. */
  hidden: string[];
  /** Begins at the folder. */
  summary: DirtyWorktreeState;
}

/** By the repositories' paths from the project's root. */
export type LocalWork = ReadonlyMap<string, readonly FolderWork[]>;

type Repo = Pick<DesktopProjectLayoutRepo, "isPersonal" | "relPath" | "repoRoot">;

/** By what goes before a working folder's paths from the project's root. */
export type UntrackedFiles = Map<string, PathPreviewAccumulator>;

/** Lists all that the selected repositories' commits don't have. */
export async function readLocalWork(
  { repos }: { repos: readonly Repo[] },
  /** Where they have just been listed. */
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

/** Lists what is staged, and what has changed since. Of submodules, that is the commit alone: their files are their own. */
export async function listChangedFiles({ folder, kind }: WorkingFolder) {
  const [staged, unstaged] = [createPathPreviewAccumulator(), createPathPreviewAccumulator()];
  const changed: string[] = [];
  const added: string[] = [];
  // To tell renamed files, git would compare contents, which a partial clone may lack.
  const query = ["status", "--porcelain", "--untracked-files=no", "--no-renames", "--ignore-submodules=dirty"];
  const onPath = (entry: string) => {
    const path = entry.slice(3);
    // A file that is gone from a submodule is there again on the machine: no payload can say it.
    if (isRepoInitArtifactPath(path) || (kind === "submodule" && /^(?:.D|D )/.test(entry))) return;
    changed.push(path);
    // Also those that are only announced, or that a merge brings.
    if (/^(?:A[^AU]|[ U]A)/.test(entry)) added.push(path);
    if (entry[0] !== " ") staged.add(path);
    if (entry[1] !== " ") unstaged.add(path);
  };
  // Of a plain folder, a machine has no commit: all its files are new.
  if (kind !== "plain") await streamGitNullSeparatedPaths(folder, query, { onPath });
  return { added, changed, staged, unstaged };
}

/** Lists the tracked files whose changes git is told to pass over, as people do with passwords of their own. */
export async function listHiddenFiles({ folder }: WorkingFolder): Promise<string[]> {
  const { hidden } = await readIndexFacts(folder);
  return hidden.filter(
    (path) => !isRepoInitArtifactPath(path) && !isBehindLink(folder, path) && findEntry(join(folder, path)),
  );
}

/** Gives the files that a machine wouldn't have of its commits, and with "/" at the end repositories that nobody has added. */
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
      // Git may have looked only into the index, or into another folder that the settings name.
      if (isBehindLink(folder, path)) return;
      // During a merge, git lists each version of a file. Submodules are listed by themselves.
      const isListed = path === last || (kind === "plain" && !isNestedRepoEntry(path) && !isFileThere(path));
      last = path;
      return isListed ? undefined : onFile(path);
    },
  });

  function isFileThere(path: string): boolean {
    // By a name that isn't Unicode nobody finds it. Whoever copies it says so.
    return path.includes("\ufffd") || findEntry(join(folder, path))?.isDirectory() === false;
  }
}

/**
 * Gives the files of a repository that travels as a plain folder, with those of all repositories in it. What they ignore stays
 * at home, as their secrets mostly are, and so does what stays by default.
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

/** Gives the new files that git knows of, from the project's root. */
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

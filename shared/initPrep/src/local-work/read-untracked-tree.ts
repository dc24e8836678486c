import { lstat } from "node:fs/promises";
import { basename, join } from "node:path";
import { classifyDesktopInitUntrackedDirectory } from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { streamGitNullSeparatedPaths } from "../git/stream-git-paths.ts";
import { mapInParallel } from "../project/map-in-parallel.ts";
import { listHiddenFiles, streamNewFiles } from "./local-work.ts";
import {
  classifyNestedRepo,
  isAutoExcludedName,
  isDefaultExcludedUntrackedSymlink,
  isNestedRepoEntry,
  isRepoInitArtifactPath,
  UNTRACKED_FILES,
} from "./untracked-defaults.ts";
import {
  type AddedFile,
  addCollapsedFolder,
  addUntrackedFile,
  createUntrackedFolder,
  findUntrackedFolder,
  type UntrackedFolder,
} from "./untracked-tree.ts";
import type { WorkingFolder } from "./working-folders.ts";

/** How many file sizes one listing reads. Further files are only counted. */
export const DEFAULT_UNTRACKED_ENUMERATION_MAX_STATS = 20_000;

/** How many file sizes are read at a time. */
const BATCH_SIZE = 64;

/** A working folder, or a part of it. */
export interface UntrackedTarget extends WorkingFolder {
  /** Put before the folder's paths to make them begin at the project's root. */
  prefix: string;
  args: readonly string[];
  /** Folders that are named like dependencies or build output but hold source code: shown like any other folder. */
  sourceFolders: readonly string[];
  /** Whether to list a file whose changes git is told to ignore. By default, all are listed. */
  isAskedFor?(path: string): boolean;
  /** Called with each new file's path, relative to the working folder. Not called for a personal repository. */
  onFile?(path: string): void;
  /** Shows the repository's folders without their content, and leaves out everything by default. */
  isPersonal?: boolean;
}

const PERSONAL = { autoExclude: true, heavyReason: "May hold keys, passwords or sessions" };
/** Left out by default: people hide changes from git that they have made only for themselves. */
const HIDDEN = { autoExclude: true, heavyReason: "Git is told to pass over its changes" };

/** Puts the untracked files of all targets into one tree. */
export async function readUntrackedTree({
  maxStats,
  targets,
}: {
  maxStats: number;
  targets: readonly UntrackedTarget[];
}): Promise<UntrackedFolder> {
  const root = createUntrackedFolder();
  const sizes = createSizeReader(maxStats);
  await mapInParallel(targets, readTarget);
  await sizes.settle();
  return root;

  async function readTarget(target: UntrackedTarget): Promise<void> {
    const { folder: repoRoot, isAskedFor = () => true, isPersonal, prefix, sourceFolders } = target;
    const hidden = new Set((await listHiddenFiles(target)).filter(isAskedFor));
    await (isPersonal ? closePersonalFiles(target) : addNewFiles(target, hidden));
    for (const path of hidden) {
      const added = addUntrackedFile(root, prefix + path);
      Object.assign(added.file, HIDDEN);
      // Shows the folders' content: in a closed folder, nobody would find the file.
      for (const folder of added.folders) folder.isSource = true;
      await sizes.read(join(repoRoot, path), added);
    }
    for (const path of ["", ...sourceFolders]) {
      const folder = findUntrackedFolder(root, (prefix + path).replace(/\/$/, ""));
      if (folder) folder.isSource = true;
    }
  }

  async function closePersonalFiles({ args, folder, kind, prefix }: UntrackedTarget): Promise<void> {
    if (kind === "plain") return addCollapsedFolder(root, prefix.slice(0, -1), PERSONAL);
    await streamGitNullSeparatedPaths(folder, [...UNTRACKED_FILES, "--directory", ...args], {
      onPath(path) {
        if (isRepoInitArtifactPath(path)) return;
        if (path.endsWith("/")) addCollapsedFolder(root, prefix + path.slice(0, -1), PERSONAL);
        else Object.assign(addUntrackedFile(root, prefix + path).file, PERSONAL);
      },
    });
  }

  async function addNewFiles(target: UntrackedTarget, hidden: ReadonlySet<string>): Promise<void> {
    const { args, folder, onFile, prefix } = target;
    await streamNewFiles(target, args, (path) => {
      if (isNestedRepoEntry(path)) return addNestedRepo(path);
      if (hidden.has(path)) return;
      onFile?.(path);
      if (isAutoExcludedName(basename(path))) return addWithCare(path);
      return sizes.read(join(folder, path), addUntrackedFile(root, prefix + path));
    });

    async function addNestedRepo(path: string): Promise<void> {
      addCollapsedFolder(root, prefix + path.slice(0, -1), await classifyNestedRepo(join(folder, path)));
    }

    async function addWithCare(path: string): Promise<void> {
      const added = addUntrackedFile(root, prefix + path);
      if (await isDefaultExcludedUntrackedSymlink(join(folder, path))) {
        const { autoExclude, heavyReason } = classifyDesktopInitUntrackedDirectory({
          name: basename(path),
          descendantFileCount: 1,
        });
        Object.assign(added.file, { autoExclude, heavyReason });
      }
      await sizes.read(join(folder, path), added);
    }
  }
}

function createSizeReader(maxStats: number) {
  let left = maxStats;
  let batch: Promise<void>[] = [];
  return { read, settle };

  /** Returns a promise if the caller should wait. */
  function read(path: string, { file, folders }: AddedFile): Promise<void> | void {
    if (left <= 0) return;
    left -= 1;
    const setSize = ({ size }: { size: number }) => {
      file.sizeBytes = size;
      for (const folder of folders) {
        folder.sizeBytes += size;
        folder.statedDescendantCount += 1;
      }
    };
    const giveBack = () => {
      left += 1;
    };
    batch.push(lstat(path).then(setSize, giveBack));
    if (batch.length >= BATCH_SIZE) return settle();
  }

  async function settle(): Promise<void> {
    const running = batch;
    batch = [];
    await Promise.all(running);
  }
}

import { lstat } from "node:fs/promises";
import { basename, join } from "node:path";
import { classifyDesktopInitUntrackedDirectory } from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { streamGitNullSeparatedPaths } from "../git/stream-git-paths.ts";
import { mapInParallel } from "../project/map-in-parallel.ts";
import {
  classifyNestedRepo,
  isAutoExcludedName,
  isDefaultExcludedUntrackedSymlink,
  isNestedRepoEntry,
  isRepoInitArtifactPath,
} from "./untracked-defaults.ts";
import {
  type AddedFile,
  addCollapsedFolder,
  addUntrackedFile,
  createUntrackedFolder,
  findUntrackedFolder,
  type UntrackedFolder,
} from "./untracked-tree.ts";

/** How many sizes one look reads. It counts the other files all the same. */
export const DEFAULT_UNTRACKED_ENUMERATION_MAX_STATS = 20_000;

export const UNTRACKED_FILES = ["ls-files", "--others", "--exclude-standard"] as const;

/** Sizes read at a time. */
const BATCH_SIZE = 64;

/** One repository of the project, or a folder in it. */
export interface UntrackedTarget {
  repoRoot: string;
  /** Goes before its paths, which then begin at the project's root. */
  prefix: string;
  args: readonly string[];
  /** Of the repository: they are shown like any other. */
  sourceFolders: readonly string[];
  /** Gets each file's path from the repository's root, unless the repository is personal. */
  onFile?(path: string): void;
  /** Shows its files and folders without what they hold, and leaves them all at home by default. */
  isPersonal?: boolean;
}

const PERSONAL = { autoExclude: true, heavyReason: "May hold keys, passwords or sessions" };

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

  async function readTarget({
    args,
    isPersonal,
    onFile,
    prefix,
    repoRoot,
    sourceFolders,
  }: UntrackedTarget): Promise<void> {
    if (isPersonal) {
      await streamGitNullSeparatedPaths(repoRoot, [...UNTRACKED_FILES, "--directory", ...args], {
        onPath(path) {
          if (isRepoInitArtifactPath(path)) return;
          if (path.endsWith("/")) addCollapsedFolder(root, prefix + path.slice(0, -1), PERSONAL);
          else Object.assign(addUntrackedFile(root, prefix + path).file, PERSONAL);
        },
      });
      return;
    }
    await streamGitNullSeparatedPaths(repoRoot, [...UNTRACKED_FILES, ...args], {
      onPath(path) {
        if (isRepoInitArtifactPath(path)) return;
        if (isNestedRepoEntry(path)) return addWithCare(path);
        onFile?.(path);
        if (isAutoExcludedName(basename(path))) return addWithCare(path);
        return sizes.read(join(repoRoot, path), addUntrackedFile(root, prefix + path));
      },
    });
    for (const path of sourceFolders) {
      const folder = findUntrackedFolder(root, prefix + path);
      if (folder) folder.isSource = true;
    }

    async function addWithCare(path: string): Promise<void> {
      if (isNestedRepoEntry(path)) {
        addCollapsedFolder(root, prefix + path.slice(0, -1), await classifyNestedRepo(join(repoRoot, path)));
        return;
      }
      const added = addUntrackedFile(root, prefix + path);
      if (await isDefaultExcludedUntrackedSymlink(join(repoRoot, path))) {
        const { autoExclude, heavyReason } = classifyDesktopInitUntrackedDirectory({
          name: basename(path),
          descendantFileCount: 1,
        });
        Object.assign(added.file, { autoExclude, heavyReason });
      }
      await sizes.read(join(repoRoot, path), added);
    }
  }
}

function createSizeReader(maxStats: number) {
  let left = maxStats;
  let batch: Promise<void>[] = [];
  return { read, settle };

  /** Gives a promise when the caller should wait. */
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

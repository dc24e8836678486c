import { lstat } from "node:fs/promises";
import { basename, join } from "node:path";
import { streamGitNullSeparatedPaths } from "../git/stream-git-paths.ts";
import {
  isAutoExcludedName,
  isDefaultExcludedUntrackedSymlink,
  isLinkedWorktreeEntry,
  isRepoInitArtifactPath,
} from "./untracked-defaults.ts";
import { type AddedFile, addUntrackedFile, createUntrackedFolder, type UntrackedFolder } from "./untracked-tree.ts";

/** How many sizes one look reads. It counts the other files all the same. */
export const DEFAULT_UNTRACKED_ENUMERATION_MAX_STATS = 20_000;

export const UNTRACKED_FILES = ["ls-files", "--others", "--exclude-standard"] as const;

export const LINKED_WORKTREE_CLASSIFICATION = { autoExclude: true, heavyReason: "Git worktree" };

/** Sizes read at a time. */
const BATCH_SIZE = 64;

/** One repository of the project, or a folder in it. */
export interface UntrackedTarget {
  repoRoot: string;
  /** Goes before its paths, which then begin at the project's root. */
  prefix: string;
  args: readonly string[];
}

/** Puts the untracked files of all targets into one tree, and names the linked worktrees among them. */
export async function readUntrackedTree({
  maxStats,
  targets,
}: {
  maxStats: number;
  targets: readonly UntrackedTarget[];
}): Promise<{ root: UntrackedFolder; linkedWorktrees: string[] }> {
  const root = createUntrackedFolder();
  const linkedWorktrees: string[] = [];
  const sizes = createSizeReader(maxStats);
  for (const { args, prefix, repoRoot } of targets) {
    await streamGitNullSeparatedPaths(repoRoot, [...UNTRACKED_FILES, ...args], {
      onPath(path) {
        if (isRepoInitArtifactPath(path)) return;
        if (path.endsWith("/") || isAutoExcludedName(basename(path))) return addWithCare(path);
        return sizes.read(join(repoRoot, path), addUntrackedFile(root, prefix + path));
      },
    });

    async function addWithCare(path: string): Promise<void> {
      const displayPath = (prefix + path).replace(/\/$/, "");
      if (await isLinkedWorktreeEntry(repoRoot, path)) {
        linkedWorktrees.push(displayPath);
        return;
      }
      const added = addUntrackedFile(root, displayPath);
      added.file.autoExclude = await isDefaultExcludedUntrackedSymlink(join(repoRoot, path));
      await sizes.read(join(repoRoot, path), added);
    }
  }
  await sizes.settle();
  return { root, linkedWorktrees };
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

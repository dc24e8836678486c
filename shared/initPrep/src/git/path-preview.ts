/**
 * Counts paths but stores only the first few, so that a huge number of changes still gives a small
 * summary. An accumulator takes paths one at a time and can be asked for a snapshot at any point;
 * `buildDirtyWorktreeState` takes one snapshot of each of three accumulators and flattens them
 * into a single state.
 */
export const DEFAULT_GIT_PATH_PREVIEW_LIMIT = 100;

export interface PathPreview {
  count: number;
  /** The first paths, in the order in which they came. */
  preview: string[];
  previewLimit: number;
  truncated: boolean;
}

export interface PathPreviewAccumulator {
  add(path: string): void;
  snapshot(): PathPreview;
}

/** Counts paths and keeps the first ones. */
export function createPathPreviewAccumulator({ previewLimit }: { previewLimit?: number } = {}): PathPreviewAccumulator {
  const limit = readLimit(previewLimit);
  const preview: string[] = [];
  let count = 0;
  return {
    add(path) {
      count += 1;
      // Later paths only raise the count, and a repeated path counts again. With a limit of 2,
      // adding a, b and c gives count 3, preview [a, b] and `truncated` true.
      if (preview.length < limit) preview.push(path);
    },
    // Copies the list, so that later `add` calls don't change a snapshot already handed out.
    snapshot: () => ({ count, preview: [...preview], previewLimit: limit, truncated: count > preview.length }),
  };
}

/** Uncommitted changes, as counts and the first paths of each kind. */
export interface DirtyWorktreeState {
  /** Whether the changes go into the bundle; null while nobody has decided. */
  copyLocalChanges: boolean | null;
  stagedPathCount: number;
  unstagedPathCount: number;
  untrackedPathCount: number;
  stagedPathPreview: string[];
  unstagedPathPreview: string[];
  untrackedPathPreview: string[];
  pathPreviewLimit: number;
  /**
   * True if at least one of the three lists was cut; comparing each count with its preview's
   * length tells which.
   */
  pathPreviewTruncated: boolean;
}

export function buildDirtyWorktreeState(input: {
  copyLocalChanges: boolean | null;
  pathPreviewLimit?: number;
  staged: PathPreviewAccumulator;
  unstaged: PathPreviewAccumulator;
  untracked: PathPreviewAccumulator;
}): DirtyWorktreeState {
  const [staged, unstaged, untracked] = [
    input.staged.snapshot(),
    input.unstaged.snapshot(),
    input.untracked.snapshot(),
  ];
  return {
    copyLocalChanges: input.copyLocalChanges,
    stagedPathCount: staged.count,
    unstagedPathCount: unstaged.count,
    untrackedPathCount: untracked.count,
    stagedPathPreview: staged.preview,
    unstagedPathPreview: unstaged.preview,
    untrackedPathPreview: untracked.preview,
    pathPreviewLimit: input.pathPreviewLimit ?? DEFAULT_GIT_PATH_PREVIEW_LIMIT,
    pathPreviewTruncated: staged.truncated || unstaged.truncated || untracked.truncated,
  };
}

function readLimit(value: number | undefined): number {
  // Rounds toward zero before the check below, so 2.9 gives 2, while 0.5 becomes 0 and falls back
  // to 100, as do negative numbers, NaN and Infinity.
  const limit = value !== undefined && Number.isFinite(value) ? Math.trunc(value) : 0;
  return limit > 0 ? limit : DEFAULT_GIT_PATH_PREVIEW_LIMIT;
}

import { isRecord } from "../read-value.ts";

/** Folder names whose untracked content stays out unless the person wants it. */
export const DESKTOP_INIT_UNTRACKED_AUTO_EXCLUDE_DIR_NAMES = [
  ".gradle",
  ".mypy_cache",
  ".next",
  ".nox",
  ".pnpm-store",
  ".pytest_cache",
  ".ruff_cache",
  ".terraform",
  ".tox",
  ".turbo",
  ".venv",
  "__pycache__",
  "build",
  "dist",
  "node_modules",
  "out",
  "target",
  "venv",
] as const;

/** Folder names that are marked as heavy, but included unless the person leaves them out. */
export const DESKTOP_INIT_UNTRACKED_BUILD_OUTPUT_DIR_NAMES = [
  ".nuxt",
  ".parcel-cache",
  ".svelte-kit",
  "coverage",
] as const;

/** Where coding agents keep worktrees of their own, relative to a repository's root. */
export const DESKTOP_INIT_AGENT_WORKTREE_DIR_PATHS = [".claude/worktrees", ".codex/worktrees"] as const;

export const DESKTOP_INIT_UNTRACKED_TREE_VERSION = 1;
/** A folder with more untracked files is marked as heavy. */
export const DESKTOP_INIT_UNTRACKED_HEAVY_COUNT_THRESHOLD = 1000;
export const DESKTOP_INIT_UNTRACKED_TREE_MAX_CHILDREN_PER_DIR = 500;

/** The untracked files that aren't copied to the machine. */
export interface UntrackedExclusions {
  version: typeof DESKTOP_INIT_UNTRACKED_TREE_VERSION;
  /** Relative to the project's root, each once, sorted by character codes. Only folders' paths end with "/". */
  excludedPaths: string[];
}

/** Reads a list from a page or from the stored state. */
export function normalizeDesktopInitBundleUntrackedExclusions(value: unknown): UntrackedExclusions {
  if (value === null || value === undefined) return buildExclusions([]);
  if (!isRecord(value)) throw new Error("Desktop init untracked exclusions must be an object.");
  const { excludedPaths } = value;
  if (!Array.isArray(excludedPaths)) {
    throw new Error("Desktop init untracked exclusions require an excludedPaths array.");
  }
  if (!excludedPaths.every((path) => typeof path === "string")) {
    throw new Error("Desktop init untracked exclusion paths must be strings.");
  }
  return buildExclusions(excludedPaths);
}

/** Null for a text that names nothing inside the project. */
export function normalizeDesktopInitUntrackedExclusionEntry(text: string): string | null {
  const path = text.trim().replaceAll("\\", "/");
  const segments = path.split("/").filter(Boolean);
  if (segments.length === 0 || segments.includes(".") || segments.includes("..")) return null;
  return segments.join("/") + (path.endsWith("/") ? "/" : "");
}

export function normalizeDesktopInitUntrackedDisplayPath(text: string): string {
  const path = text.trim().replaceAll("\\", "/");
  let [start, end] = [0, path.length];
  while (path[start] === "/") start += 1;
  while (end > start && path[end - 1] === "/") end -= 1;
  return path.slice(start, end);
}

export interface UntrackedDirectoryClassification {
  heavy: boolean;
  autoExclude: boolean;
  heavyReason: string | null;
}

export function classifyDesktopInitUntrackedDirectory({
  name,
  descendantFileCount,
}: {
  name: string;
  descendantFileCount: number;
}): UntrackedDirectoryClassification {
  if (includes(DESKTOP_INIT_UNTRACKED_AUTO_EXCLUDE_DIR_NAMES, name)) {
    return { heavy: true, autoExclude: true, heavyReason: "Dependency, cache, or build directory" };
  }
  if (includes(DESKTOP_INIT_UNTRACKED_BUILD_OUTPUT_DIR_NAMES, name)) {
    return { heavy: true, autoExclude: false, heavyReason: "Build output directory" };
  }
  if (descendantFileCount > DESKTOP_INIT_UNTRACKED_HEAVY_COUNT_THRESHOLD) {
    const heavyReason = `Large directory (${descendantFileCount.toLocaleString()} files)`;
    return { heavy: true, autoExclude: false, heavyReason };
  }
  return { heavy: false, autoExclude: false, heavyReason: null };
}

/** A file or folder in the tree of untracked files, with the fields that decide the default exclusions. */
export interface UntrackedExclusionNode {
  kind: "directory" | "file";
  path: string;
  autoExclude: boolean;
  children: Iterable<UntrackedExclusionNode>;
}

export function computeDefaultDesktopInitUntrackedExclusions(
  roots: Iterable<UntrackedExclusionNode>,
): UntrackedExclusions {
  const paths: string[] = [];
  const folders = [roots];
  // `folders` grows during the loop. It holds no files: hundreds of thousands of them would block the window.
  for (const nodes of folders) {
    for (const node of nodes) {
      if (node.autoExclude) paths.push(node.kind === "directory" ? `${node.path}/` : node.path);
      else if (node.kind === "directory") folders.push(node.children);
    }
  }
  return buildExclusions(paths);
}

export interface UntrackedExclusionMatcher {
  excludedPaths: readonly string[];
  /** Expects a path relative to the project's root. */
  isExcluded(path: string): boolean;
}

export function createDesktopInitUntrackedExclusionMatcher(
  exclusions: UntrackedExclusions | null,
): UntrackedExclusionMatcher {
  const excludedPaths = exclusions?.excludedPaths ?? [];
  const entries = new Set(excludedPaths);
  return { excludedPaths, isExcluded };

  function isExcluded(displayPath: string): boolean {
    if (entries.size === 0) return false;
    const path = normalizeDesktopInitUntrackedDisplayPath(displayPath);
    if (entries.has(path) || entries.has(`${path}/`)) return true;
    for (let end = path.indexOf("/"); end >= 0; end = path.indexOf("/", end + 1)) {
      if (entries.has(path.slice(0, end + 1))) return true;
    }
    return false;
  }
}

export type DesktopInitAgentWorktreeSelection = "default_excluded" | "explicitly_included";

/** Whether the worktrees that agents keep in one repository are left out, which is the default. */
export function resolveDesktopInitAgentWorktreeSelectionDisposition({
  exclusions,
  repoDisplayPathPrefix,
}: {
  exclusions: UntrackedExclusions;
  /** The repository's path from the project's root. Empty when the root is the repository. */
  repoDisplayPathPrefix: string;
}): DesktopInitAgentWorktreeSelection {
  const { isExcluded } = createDesktopInitUntrackedExclusionMatcher(exclusions);
  const prefix = normalizeDesktopInitUntrackedDisplayPath(repoDisplayPathPrefix);
  const areExcluded = DESKTOP_INIT_AGENT_WORKTREE_DIR_PATHS.every((path) =>
    isExcluded(prefix ? `${prefix}/${path}` : path),
  );
  return areExcluded ? "default_excluded" : "explicitly_included";
}

function buildExclusions(paths: readonly string[]): UntrackedExclusions {
  const entries = paths.map(normalizeDesktopInitUntrackedExclusionEntry).filter((entry) => entry !== null);
  return { version: DESKTOP_INIT_UNTRACKED_TREE_VERSION, excludedPaths: [...new Set(entries)].sort() };
}

function includes(names: readonly string[], name: string): boolean {
  return names.includes(name);
}

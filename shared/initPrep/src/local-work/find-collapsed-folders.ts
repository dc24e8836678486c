import { basename, join } from "node:path";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import {
  DESKTOP_INIT_AGENT_WORKTREE_DIR_PATHS,
  DESKTOP_INIT_UNTRACKED_AUTO_EXCLUDE_DIR_NAMES,
} from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { askOncePerIndex } from "../git/ask-once-per-index.ts";
import {
  buildUntrackedExactDirectoryExcludeArgs,
  buildUntrackedExcludeArgs,
  streamGitNullSeparatedPaths,
} from "../git/stream-git-paths.ts";
import { listIgnored } from "../project/list-ignored.ts";
import { isAutoExcludedName, isRepoInitArtifactPath, UNTRACKED_FILES } from "./untracked-defaults.ts";

const HEAVY_FOLDERS = [
  ...buildUntrackedExcludeArgs(DESKTOP_INIT_UNTRACKED_AUTO_EXCLUDE_DIR_NAMES),
  ...buildUntrackedExactDirectoryExcludeArgs(DESKTOP_INIT_AGENT_WORKTREE_DIR_PATHS),
];
const IN_HEAVY_FOLDERS = DESKTOP_INIT_UNTRACKED_AUTO_EXCLUDE_DIR_NAMES.map((name) => `:(glob)**/${name}/**`);

/**
 * Finds the folders that are named like dependencies or build output but have tracked files: they hold source code
 * after all, and new files in them count as source code, too.
 */
export async function findSourceFolders(repoRoot: string): Promise<string[]> {
  const tracked = await askOncePerIndex(repoRoot, "heavy folders", async () => {
    const found = new Set<string>();
    await streamGitNullSeparatedPaths(repoRoot, ["ls-files", "--cached", "--", ...IN_HEAVY_FOLDERS], {
      onPath(path) {
        for (const folder of listHeavyFolders(path)) found.add(folder);
      },
    });
    return [...found];
  });
  const ignored = await listIgnored(repoRoot, tracked, { hasIndex: false });
  return tracked.filter((folder) => !ignored.has(folder));
}

/** Arguments that make `git ls-files` skip the folders that are left out by default. */
export function buildDefaultExcludeArgs(sourceFolders: readonly string[]): string[] {
  const toPattern = (folder: string) => `!/${folder.replace(/[\\*?[]/g, "\\$&")}/`;
  return [...HEAVY_FOLDERS, ...sourceFolders.flatMap((folder) => ["-x", toPattern(folder)])];
}

/** Finds the outermost folders without tracked files that are named like dependencies or build output. */
export async function findHeavyFolders(repoRoot: string, excludeArgs: readonly string[]): Promise<string[]> {
  const found: string[] = [];
  await streamGitNullSeparatedPaths(repoRoot, [...UNTRACKED_FILES, "--ignored", "--directory", ...excludeArgs], {
    onPath(path) {
      const folder = path.slice(0, -1);
      if (path.endsWith("/") && isAutoExcludedName(basename(folder)) && !isRepoInitArtifactPath(path))
        found.push(folder);
    },
  });
  const ignored = await listIgnored(repoRoot, found);
  return found.filter((folder) => !ignored.has(folder));
}

/** The existing folders in which coding agents keep worktrees. */
export async function findAgentWorktreeFolders(repoRoot: string): Promise<string[]> {
  const places = DESKTOP_INIT_AGENT_WORKTREE_DIR_PATHS.map((path) => exists(join(repoRoot, path)));
  if (!(await Promise.all(places)).includes(true)) return [];
  const found = new Set<string>();
  await streamGitNullSeparatedPaths(
    repoRoot,
    [...UNTRACKED_FILES, "--directory", "--", ...DESKTOP_INIT_AGENT_WORKTREE_DIR_PATHS],
    {
      onPath(path) {
        const folder = DESKTOP_INIT_AGENT_WORKTREE_DIR_PATHS.find((parent) => `${path}/`.startsWith(`${parent}/`));
        if (folder) found.add(folder);
      },
    },
  );
  return [...found];
}

/** The folders around a file that are named like dependencies or build output. */
function* listHeavyFolders(path: string): Generator<string> {
  for (let start = 0, end = path.indexOf("/"); end >= 0; start = end + 1, end = path.indexOf("/", start)) {
    if (isAutoExcludedName(path.slice(start, end))) yield path.slice(0, end);
  }
}

import { join } from "node:path";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import {
  DESKTOP_INIT_AGENT_WORKTREE_DIR_PATHS,
  DESKTOP_INIT_UNTRACKED_AUTO_EXCLUDE_DIR_NAMES,
} from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import {
  buildUntrackedExactDirectoryExcludeArgs,
  buildUntrackedExcludeArgs,
  streamGitNullSeparatedPaths,
} from "../git/stream-git-paths.ts";
import { listIgnored } from "./list-ignored.ts";
import { UNTRACKED_FILES } from "./read-untracked-tree.ts";
import { isAutoExcludedName, isRepoInitArtifactPath } from "./untracked-defaults.ts";

const WITHOUT_AGENT_WORKTREES = buildUntrackedExactDirectoryExcludeArgs(DESKTOP_INIT_AGENT_WORKTREE_DIR_PATHS);

/** Keep a listing out of what stays at home by default. */
export const DEFAULT_EXCLUDE_ARGS = [
  ...buildUntrackedExcludeArgs(DESKTOP_INIT_UNTRACKED_AUTO_EXCLUDE_DIR_NAMES),
  ...WITHOUT_AGENT_WORKTREES,
];

/** The outermost folders named like dependencies or build output that hold untracked files. Nobody goes through them. */
export async function findHeavyFolders(repoRoot: string): Promise<string[]> {
  const found = new Set<string>();
  await streamGitNullSeparatedPaths(repoRoot, [...UNTRACKED_FILES, "--directory", ...WITHOUT_AGENT_WORKTREES], {
    onPath(path) {
      const folder = cutAtHeavyFolder(path);
      if (folder) found.add(folder);
    },
  });
  // Of a folder without tracked files that listing names only the folder itself.
  const deeper: string[] = [];
  await streamGitNullSeparatedPaths(
    repoRoot,
    [...UNTRACKED_FILES, "--ignored", "--directory", ...DEFAULT_EXCLUDE_ARGS],
    {
      onPath(path) {
        const folder = cutAtHeavyFolder(path);
        if (folder && path === `${folder}/` && !found.has(folder)) deeper.push(folder);
      },
    },
  );
  const ignored = await listIgnored(repoRoot, deeper);
  return [...found, ...deeper.filter((folder) => !ignored.has(folder))];
}

/** The folders in which coding agents keep worktrees, as far as they are there. */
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

function cutAtHeavyFolder(path: string): string | null {
  if (isRepoInitArtifactPath(path)) return null;
  for (let start = 0, end = path.indexOf("/"); end >= 0; start = end + 1, end = path.indexOf("/", start)) {
    if (isAutoExcludedName(path.slice(start, end))) return path.slice(0, end);
  }
  return null;
}

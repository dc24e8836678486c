/*
 * Sorts each repo's untracked paths, as git streams them, into those that travel and those that
 * stay at home. Every path goes through the same order of tests: setup artifacts are passed over,
 * then `include` wins over the agent worktree folders and `exclude`, and the default rules come
 * last. The result is one list for all repos, so each path carries its repo's prefix.
 */
import { basename, join } from "node:path";
import {
  DESKTOP_INIT_AGENT_WORKTREE_DIR_PATHS,
  DESKTOP_INIT_UNTRACKED_TREE_VERSION,
  type UntrackedExclusions,
} from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { streamGitNullSeparatedPaths } from "../git/stream-git-paths.ts";
import { matchesGlob } from "./matches-glob.ts";
import { type DesktopProjectLayout, getRepoPathPrefix } from "./project-layout.ts";
import { UNTRACKED_FILES } from "./read-untracked-tree.ts";
import {
  isAutoExcludedName,
  isDefaultExcludedUntrackedSymlink,
  isLinkedWorktreeEntry,
  isRepoInitArtifactPath,
} from "./untracked-defaults.ts";

/** Turns patterns into a list of the untracked files that stay at home. What `include` names always travels. */
export async function resolveUntrackedFileRules({
  exclude,
  include,
  projectLayout: { repos },
  useDefaults,
}: {
  exclude: readonly string[];
  include: readonly string[];
  projectLayout: Pick<DesktopProjectLayout, "repos">;
  useDefaults: boolean;
}): Promise<UntrackedExclusions> {
  const excludedPaths: string[] = [];
  for (const repo of repos) {
    const prefix = getRepoPathPrefix(repo);
    const agentWorktrees = useDefaults ? DESKTOP_INIT_AGENT_WORKTREE_DIR_PATHS.map((path) => `${prefix}${path}/`) : [];
    // An agent may make its worktrees later.
    const reserved = new Set(agentWorktrees);
    await streamGitNullSeparatedPaths(repo.repoRoot, UNTRACKED_FILES, {
      onPath(path) {
        if (isRepoInitArtifactPath(path)) return;
        const displayPath = prefix + path;
        const matches = (pattern: string) => matchesGlob(displayPath, pattern);
        const agentWorktree = agentWorktrees.find((parent) => displayPath.startsWith(parent));
        if (include.some(matches)) {
          // An entry for the whole folder would hold back the included file too. The folder's
          // other files are still listed one by one below.
          if (agentWorktree) reserved.delete(agentWorktree);
          return;
        }
        if (agentWorktree || exclude.some(matches)) excludedPaths.push(displayPath);
        else if (useDefaults) return addIfDefault(repo.repoRoot, path, displayPath);
      },
    });
    excludedPaths.push(...reserved);
  }
  return { version: DESKTOP_INIT_UNTRACKED_TREE_VERSION, excludedPaths };

  function addIfDefault(repoRoot: string, path: string, displayPath: string): Promise<void> | void {
    // The last part is dropped before the test: "a/b" is tested for "a" alone, but "a/b/" splits
    // into "a", "b" and "", so a folder's own name counts here.
    if (path.split("/").slice(0, -1).some(isAutoExcludedName)) excludedPaths.push(displayPath);
    else if (path.endsWith("/") || isAutoExcludedName(basename(path))) {
      // Only these candidates are looked up on disk, and one positive answer is enough.
      const checks = [isLinkedWorktreeEntry(repoRoot, path), isDefaultExcludedUntrackedSymlink(join(repoRoot, path))];
      return Promise.all(checks).then((answers) => void (answers.includes(true) && excludedPaths.push(displayPath)));
    }
  }
}

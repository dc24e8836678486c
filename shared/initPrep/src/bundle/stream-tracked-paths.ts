import { streamGitNullSeparatedPaths } from "../git/stream-git-paths.ts";
import type { OnEntry } from "../git/stream-null-separated-command.ts";
import { isRepoInitArtifactPath } from "../local-work/untracked-defaults.ts";

/** Gives the paths that a repository tracks, without the client's own files. */
export async function streamTrackedPaths(
  repoRoot: string,
  onPath: OnEntry,
  /** Pick some of them, in git's own way. */
  pathspecs: readonly string[] = [],
): Promise<void> {
  let last = "";
  await streamGitNullSeparatedPaths(repoRoot, ["ls-files", "--cached", "--", ...pathspecs], {
    onPath(path) {
      // During a merge, git lists each version of a file.
      if (path === last || isRepoInitArtifactPath(path)) return;
      last = path;
      return onPath(path);
    },
  });
}

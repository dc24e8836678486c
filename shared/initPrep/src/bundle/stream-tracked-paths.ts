import { streamGitNullSeparatedPaths } from "../git/stream-git-paths.ts";
import type { OnEntry } from "../git/stream-null-separated-command.ts";
import { isRepoInitArtifactPath } from "../local-work/untracked-defaults.ts";

/** Calls `onPath` for each file that a repository tracks, except the client's own files. */
export async function streamTrackedPaths(
  repoRoot: string,
  onPath: OnEntry,
  /** Git pathspecs that select some of the files. */
  pathspecs: readonly string[] = [],
): Promise<void> {
  let last = "";
  await streamGitNullSeparatedPaths(repoRoot, ["ls-files", "--cached", "--", ...pathspecs], {
    onPath(path) {
      // Skips repetitions: during a merge, git lists each version of a file.
      if (path === last || isRepoInitArtifactPath(path)) return;
      last = path;
      return onPath(path);
    },
  });
}

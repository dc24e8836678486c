import { assertInRepository } from "../git/assert-in-repository.ts";
import { isBehindLink } from "../git/is-behind-link.ts";
import { streamGitNullSeparatedPaths } from "../git/stream-git-paths.ts";
import type { OnEntry } from "../git/stream-null-separated-command.ts";
import { buildDefaultExcludeArgs, findSourceFolders } from "../local-work/find-collapsed-folders.ts";
import { UNTRACKED_FILES } from "../local-work/read-untracked-tree.ts";
import { isNestedRepoEntry, isRepoInitArtifactPath } from "../local-work/untracked-defaults.ts";

/** Gives the files of a repository in another one's folder. What it ignores stays at home, as its secrets mostly are. */
export async function streamNestedRepoFiles(folder: string, onFile: OnEntry): Promise<void> {
  await streamGitNullSeparatedPaths(folder, ["ls-files", "--cached"], { onPath });
  await streamUntrackedRepoFiles(folder, onPath);

  function onPath(path: string) {
    assertInRepository(path);
    return isRepoInitArtifactPath(path) || isBehindLink(folder, path) ? undefined : onFile(path);
  }
}

/** Those of them that nobody has added, but for what stays at home by default. */
export async function streamUntrackedRepoFiles(folder: string, onFile: OnEntry): Promise<void> {
  const args = [...UNTRACKED_FILES, ...buildDefaultExcludeArgs(await findSourceFolders(folder))];
  await streamGitNullSeparatedPaths(folder, args, {
    onPath: (path) => (isNestedRepoEntry(path) ? undefined : onFile(path)),
  });
}

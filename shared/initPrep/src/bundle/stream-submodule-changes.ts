import { isBehindLink } from "../git/is-behind-link.ts";
import { listSubmodules, readSubmoduleNames } from "../git/list-submodules.ts";
import { streamGitNullSeparatedPaths } from "../git/stream-git-paths.ts";
import type { OnEntry } from "../git/stream-null-separated-command.ts";
import { UNTRACKED_FILES } from "../project/read-untracked-tree.ts";
import { isAutoExcludedName } from "../project/untracked-defaults.ts";

const CHANGED_FILES = ["diff", "--name-only", "--no-renames", "--diff-filter=d", "--ignore-submodules=all", "HEAD"];

/** Gives the files in a repository's submodules that aren't committed: its own patches name only their commits. */
export async function streamSubmoduleChanges(repoRoot: string, onPath: OnEntry): Promise<void> {
  const submodules = await listSubmodules(repoRoot);
  const names = submodules.length > 0 ? await readSubmoduleNames(repoRoot) : null;
  for (const { folder, path } of submodules) {
    if (isBehindLink(repoRoot, `${path}/.git`)) continue;
    if (!names?.has(path)) {
      // Just a folder with a repository, whose history stays here. Git lists those that aren't added in the same way.
      await onPath(`${path}/`);
      continue;
    }
    const onFile = (file: string) => onPath(`${path}/${file}`);
    await streamGitNullSeparatedPaths(folder, CHANGED_FILES, {
      // Of a file that is assumed to be unchanged, git asks only the index, which may promise anything.
      onPath: (file) => (isBehindLink(folder, file) ? undefined : onFile(file)),
    });
    await streamGitNullSeparatedPaths(folder, UNTRACKED_FILES, {
      onPath: (file) => (file.split("/").some(isAutoExcludedName) ? undefined : onFile(file)),
    });
    await streamSubmoduleChanges(folder, onFile);
  }
}

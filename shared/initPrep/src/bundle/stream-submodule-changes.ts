import { isBehindLink } from "../git/is-behind-link.ts";
import { listSubmodules, readSubmoduleNames } from "../git/list-submodules.ts";
import { streamGitNullSeparatedPaths } from "../git/stream-git-paths.ts";
import type { OnEntry } from "../git/stream-null-separated-command.ts";
import { streamUntrackedRepoFiles } from "./stream-nested-repo-files.ts";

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
    // Git may have looked only into the index, or into another folder that the settings name.
    const onFile = (file: string) => (isBehindLink(folder, file) ? undefined : onPath(`${path}/${file}`));
    await streamGitNullSeparatedPaths(folder, CHANGED_FILES, { onPath: onFile });
    await streamUntrackedRepoFiles(folder, onFile);
    await streamSubmoduleChanges(folder, onFile);
  }
}

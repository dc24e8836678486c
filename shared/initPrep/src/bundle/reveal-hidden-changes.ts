import { join } from "node:path";
import { assertInRepository } from "../git/assert-in-repository.ts";
import { findEntry } from "../git/find-entry.ts";
import { isBehindLink } from "../git/is-behind-link.ts";
import { streamGitNullSeparatedPaths } from "../git/stream-git-paths.ts";

/** By SHA-1 and by SHA-256. Also stands for a file that "git add -N" has only announced. */
const EMPTY_FILES = new Set([
  "e69de29bb2d1d6434b8b29ae775ad8c2e48c5391",
  "473a0f4c3be8a93681a267e3b1e9a7dcda1185436fe141f7749120a303721813",
]);

/**
 * People tell git to pass over tracked files that they have changed for themselves alone. Of others, such as those in a
 * merge, it makes patches that can't be applied. Gives the git commands after which an index shows all changes plainly, each
 * with its input.
 */
export async function revealHiddenChanges(repoRoot: string): Promise<{ args: string[]; input: string }[]> {
  const plainVersions = new Map<string, string>();
  const assumedUnchanged: string[] = [];
  const skipped: string[] = [];
  await streamGitNullSeparatedPaths(repoRoot, ["ls-files", "--cached", "--stage", "-v"], {
    onPath(entry) {
      const pathStart = entry.indexOf("\t") + 1;
      const path = entry.slice(pathStart);
      assertInRepository(path);
      const [tag = "", mode, object = "", side] = entry.slice(0, pathStart - 1).split(" ");
      const isSkipped = tag === "S" || tag === "s";
      const takeVersion = (kind = mode) => plainVersions.set(path, `${kind} ${object} 0\t${path}`);
      // In a merge: as it was here, or else on the other side.
      if (side === "2" || (side === "3" && !plainVersions.has(path))) takeVersion();
      // Else one patch would delete an announced file that the other doesn't add. No link is empty.
      else if (EMPTY_FILES.has(object) && !isSkipped && isGone(path)) takeVersion(mode === "120000" ? "100644" : mode);

      // A sparse checkout leaves out what isn't there.
      if (isSkipped && findEntry(join(repoRoot, path))) skipped.push(path);
      if (tag !== tag.toUpperCase()) assumedUnchanged.push(path);
    },
  });
  return [
    { options: ["--index-info"], entries: [...plainVersions.values()] },
    { options: ["--no-assume-unchanged", "--stdin"], entries: assumedUnchanged },
    { options: ["--no-skip-worktree", "--stdin"], entries: skipped },
  ]
    .filter(({ entries }) => entries.length > 0)
    .map(({ entries, options }) => ({ args: ["update-index", "-z", ...options], input: `${entries.join("\0")}\0` }));

  function isGone(path: string): boolean {
    return findEntry(join(repoRoot, path))?.isDirectory() !== false || isBehindLink(repoRoot, path);
  }
}

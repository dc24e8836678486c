import { lstatSync } from "node:fs";
import { join } from "node:path";
import { assertInRepository } from "../git/assert-in-repository.ts";
import { streamGitNullSeparatedPaths } from "../git/stream-git-paths.ts";

/**
 * People tell git to pass over tracked files that they have changed for themselves alone, and during a merge it passes over
 * files that only the other side has. Gives the git commands after which an index shows these changes, each with its input.
 */
export async function revealHiddenChanges(repoRoot: string): Promise<{ args: string[]; input: string }[]> {
  const onlyTheirs: string[] = [];
  const assumedUnchanged: string[] = [];
  const skipped: string[] = [];
  let latestOfOurs = "";
  await streamGitNullSeparatedPaths(repoRoot, ["ls-files", "--cached", "--stage", "-v"], {
    onPath(entry) {
      const pathStart = entry.indexOf("\t") + 1;
      const path = entry.slice(pathStart);
      assertInRepository(path);
      const [tag = "", mode, object, side] = entry.slice(0, pathStart - 1).split(" ");
      if (side === "2") latestOfOurs = path;
      if (side === "3" && path !== latestOfOurs) onlyTheirs.push(`${mode} ${object} 0\t${path}`);
      if (tag === "H" || side !== "0") return;
      const isSkipped = tag === "S" || tag === "s";
      // A sparse checkout leaves out what isn't there.
      if (isSkipped && !lstatSync(join(repoRoot, path), { throwIfNoEntry: false })) return;
      if (isSkipped) skipped.push(path);
      if (tag !== tag.toUpperCase()) assumedUnchanged.push(path);
    },
  });
  return [
    { options: ["--index-info"], entries: onlyTheirs },
    { options: ["--no-assume-unchanged", "--stdin"], entries: assumedUnchanged },
    { options: ["--no-skip-worktree", "--stdin"], entries: skipped },
  ]
    .filter(({ entries }) => entries.length > 0)
    .map(({ entries, options }) => ({ args: ["update-index", "-z", ...options], input: `${entries.join("\0")}\0` }));
}

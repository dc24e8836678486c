import { lstatSync } from "node:fs";
import { join } from "node:path";
import { assertInRepository } from "../git/assert-in-repository.ts";
import { streamGitNullSeparatedPaths } from "../git/stream-git-paths.ts";

/**
 * People tell git to pass over tracked files that they have changed for themselves alone, and during a merge its patches
 * can't be applied. Gives the git commands after which an index shows all changes plainly, each with its input.
 */
export async function revealHiddenChanges(repoRoot: string): Promise<{ args: string[]; input: string }[]> {
  /** In a merge: each file as it was here, or else on the other side. */
  const conflicts = new Map<string, string>();
  const assumedUnchanged: string[] = [];
  const skipped: string[] = [];
  await streamGitNullSeparatedPaths(repoRoot, ["ls-files", "--cached", "--stage", "-v"], {
    onPath(entry) {
      const pathStart = entry.indexOf("\t") + 1;
      const path = entry.slice(pathStart);
      assertInRepository(path);
      const [tag = "", mode, object, side] = entry.slice(0, pathStart - 1).split(" ");
      if (side === "2" || (side === "3" && !conflicts.has(path))) conflicts.set(path, `${mode} ${object} 0\t${path}`);
      if (tag === "H" || side !== "0") return;
      const isSkipped = tag === "S" || tag === "s";
      // A sparse checkout leaves out what isn't there.
      if (isSkipped && !lstatSync(join(repoRoot, path), { throwIfNoEntry: false })) return;
      if (isSkipped) skipped.push(path);
      if (tag !== tag.toUpperCase()) assumedUnchanged.push(path);
    },
  });
  return [
    { options: ["--index-info"], entries: [...conflicts.values()] },
    { options: ["--no-assume-unchanged", "--stdin"], entries: assumedUnchanged },
    { options: ["--no-skip-worktree", "--stdin"], entries: skipped },
  ]
    .filter(({ entries }) => entries.length > 0)
    .map(({ entries, options }) => ({ args: ["update-index", "-z", ...options], input: `${entries.join("\0")}\0` }));
}

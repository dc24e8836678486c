import { lstatSync } from "node:fs";
import { join } from "node:path";
import { assertInRepository } from "../git/assert-in-repository.ts";
import { streamGitNullSeparatedPaths } from "../git/stream-git-paths.ts";

/**
 * People tell git to pass over tracked files that they have changed for themselves alone. Gives the git commands after which
 * an index shows these changes, each with its input.
 */
export async function revealHiddenChanges(repoRoot: string): Promise<{ args: string[]; input: string }[]> {
  const hidden = { "--no-assume-unchanged": [] as string[], "--no-skip-worktree": [] as string[] };
  await streamGitNullSeparatedPaths(repoRoot, ["ls-files", "--cached", "-v"], {
    onPath(entry) {
      const [tag = "", path] = [entry[0], entry.slice(2)];
      assertInRepository(path);
      if (tag === "H") return;
      const isSkipped = tag === "S" || tag === "s";
      // A sparse checkout leaves out what isn't there.
      if (isSkipped && !lstatSync(join(repoRoot, path), { throwIfNoEntry: false })) return;
      if (isSkipped) hidden["--no-skip-worktree"].push(path);
      if (tag !== tag.toUpperCase()) hidden["--no-assume-unchanged"].push(path);
    },
  });
  return Object.entries(hidden)
    .filter(([, paths]) => paths.length > 0)
    .map(([option, paths]) => ({ args: ["update-index", option, "-z", "--stdin"], input: paths.join("\0") }));
}

import { resolve } from "node:path";
import { runGit } from "./run-command.ts";

/** Where git keeps these entries of a repository's git directory. */
export async function resolveGitPaths(repoRoot: string, entries: readonly string[]): Promise<string[]> {
  const answer = await runGit(repoRoot, ["rev-parse", ...entries.flatMap((entry) => ["--git-path", entry])]);
  // A folder may have a line break in its name. If the answer can't be split, asks for each path alone.
  const paths = entries.length === 1 ? [answer] : answer.split("\n");
  if (paths.length === entries.length) return paths.map((path) => resolve(repoRoot, path));
  return (await Promise.all(entries.map((entry) => resolveGitPaths(repoRoot, [entry])))).flat();
}

import { resolve } from "node:path";
import { runGit } from "./run-command.ts";

/** Where git keeps this entry of a repository's git directory. */
export async function resolveGitPath(repoRoot: string, entry: string): Promise<string> {
  return resolve(repoRoot, await runGit(repoRoot, ["rev-parse", "--git-path", entry]));
}

/** The same for several, in one go. */
export async function resolveGitPaths(repoRoot: string, entries: readonly string[]): Promise<string[]> {
  const answer = await runGit(repoRoot, ["rev-parse", ...entries.flatMap((entry) => ["--git-path", entry])]);
  const paths = answer.split("\n");
  // Folders may have a line break in their name.
  if (paths.length !== entries.length) return Promise.all(entries.map((entry) => resolveGitPath(repoRoot, entry)));
  return paths.map((path) => resolve(repoRoot, path));
}

import { resolve } from "node:path";
import { runGit } from "./run-command.ts";

/** Where git keeps this entry of a repository's git directory. */
export async function resolveGitPath(repoRoot: string, entry: string): Promise<string> {
  return resolve(repoRoot, await runGit(repoRoot, ["rev-parse", "--git-path", entry]));
}

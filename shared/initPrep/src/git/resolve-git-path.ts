import { resolve } from "node:path";
import { runCommand } from "./run-command.ts";

/** Where git keeps this entry of a repository's git directory. */
export async function resolveGitPath(repoRoot: string, entry: string): Promise<string> {
  const { stdout } = await runCommand("git", ["rev-parse", "--git-path", entry], { cwd: repoRoot });
  return resolve(repoRoot, stdout.replace(/\r?\n$/, ""));
}

import { lstat } from "node:fs/promises";
import { readGit } from "../git/inspection-git.ts";
import { resolveGitPath } from "../git/resolve-git-path.ts";
import { runGit } from "../git/run-command.ts";

/** What a repository's own settings say; blank counts as nothing. */
export async function readLocalGitConfig(repoRoot: string, key: string): Promise<string | null> {
  return (await readGit(repoRoot, ["config", "--local", "--get", key]))?.trim() || null;
}

export async function writeLocalGitConfig(repoRoot: string, key: string, value: string): Promise<void> {
  const path = await resolveGitPath(repoRoot, "config");
  // Git would write to where it leads.
  if ((await lstat(path)).isSymbolicLink()) throw new Error(`The repository's Git settings are a link: ${path}`);
  await runGit(repoRoot, ["config", "--local", key, value]);
}

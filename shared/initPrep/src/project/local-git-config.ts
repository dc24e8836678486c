import { lstat } from "node:fs/promises";
import { resolve } from "node:path";
import { inspectGit, readGit } from "../git/inspection-git.ts";

/** What a repository's own settings say; blank counts as nothing. */
export async function readLocalGitConfig(repoRoot: string, key: string): Promise<string | null> {
  return (await readGit(repoRoot, ["config", "--local", "--get", key]))?.trim() || null;
}

export async function writeLocalGitConfig(repoRoot: string, key: string, value: string): Promise<void> {
  const { stdout } = await inspectGit(repoRoot, ["rev-parse", "--git-path", "config"]);
  const path = resolve(repoRoot, stdout.replace(/\r?\n$/, ""));
  // Git would write to where it leads.
  if ((await lstat(path)).isSymbolicLink()) throw new Error(`The repository's Git settings are a link: ${path}`);
  await inspectGit(repoRoot, ["config", "--local", key, value]);
}

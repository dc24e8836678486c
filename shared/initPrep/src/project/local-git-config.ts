import { lstat } from "node:fs/promises";
import { readGit } from "../git/inspection-git.ts";
import { resolveGitPath } from "../git/resolve-git-path.ts";
import { runGit } from "../git/run-command.ts";

/** Gives what a repository's own settings say for a key; null for nothing or a blank. */
export async function readLocalGitConfig(repoRoot: string): Promise<(key: string) => string | null> {
  const list = await readGit(repoRoot, ["config", "--local", "--list", "-z"]);
  const settings = new Map<string, string>();
  for (const item of list?.split("\0") ?? []) {
    const [key = "", ...lines] = item.split("\n");
    settings.set(key, lines.join("\n").trim());
  }
  // Git prints keys in lower case.
  return (key) => settings.get(key.toLowerCase()) || null;
}

export async function writeLocalGitConfig(repoRoot: string, key: string, value: string): Promise<void> {
  const path = await resolveGitPath(repoRoot, "config");
  // Git would write to where it leads.
  if ((await lstat(path)).isSymbolicLink()) throw new Error(`The repository's Git settings are a link: ${path}`);
  await runGit(repoRoot, ["config", "--local", key, value]);
}

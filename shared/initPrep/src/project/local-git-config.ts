import { tmpdir } from "node:os";
import { findEntry } from "../git/find-entry.ts";
import { inspectGit, readGit } from "../git/inspection-git.ts";
import { locateGitDir, resolveCheckoutConfig } from "../git/locate-git-dir.ts";
import { runGit } from "../git/run-command.ts";

/** Returns the value of a setting, or null if it is missing or blank. */
export type ReadGitSetting = (key: string) => string | null;

/** Reads all these settings files with a single start of git. A missing file counts as empty. */
export async function readLocalGitConfigs(files: readonly string[]): Promise<ReadGitSetting[]> {
  if (files.length === 0) return [];
  const quote = (path: string) => `"${path.replace(/["\\]/g, "\\$&").replaceAll("\n", "\\n")}"`;
  const input = [...new Set(files)].map((file) => `[include]\npath = ${quote(file)}\n`).join("");
  const query = ["config", "--file", "-", "--includes", "--list", "--show-origin", "-z"];
  const items = (await inspectGit(tmpdir(), query, { input })).split("\0");
  const lists = new Map(files.map((file) => [`file:${file}`, [] as string[]]));
  for (let index = 0; index + 1 < items.length; index += 2) lists.get(items[index]!)?.push(items[index + 1]!);
  return files.map((file) => parseGitSettings(lists.get(`file:${file}`)!.join("\0")));
}

/** Takes what `git config -z` prints of several keys. The last value of each counts. */
export function parseGitSettings(list: string | null): ReadGitSetting {
  const settings = new Map<string, string>();
  for (const item of list?.split("\0") ?? []) {
    const [key = "", ...lines] = item.split("\n");
    settings.set(key, lines.join("\n").trim());
  }
  // Git prints keys in lower case.
  return (key) => settings.get(key.toLowerCase()) || null;
}

/** All values that the checkout's own settings have for the key; none when they can't be read. */
export async function readGitConfigValues(repoRoot: string, key: string): Promise<string[]> {
  const read = async () => {
    const file = resolveCheckoutConfig(locateGitDir(repoRoot));
    return readGit(repoRoot, ["config", "--file", file, "--get-all", key]);
  };
  const values = await read().catch(() => null);
  return (values ?? "")
    .split("\n")
    .map((value) => value.trim())
    .filter(Boolean);
}

export function writeLocalGitConfig(repoRoot: string, key: string, value: string): Promise<void> {
  return editLocalGitConfig(repoRoot, [key, value]);
}

/** Removes the key only if it has this one value. Returns whether it did. */
export async function unsetGitConfigIfExactlyMatches({
  key,
  repoRoot,
  value,
}: {
  key: string;
  repoRoot: string;
  value: string;
}): Promise<boolean> {
  const values = await readGitConfigValues(repoRoot, key);
  if (values.length !== 1 || values[0] !== value) return false;
  await editLocalGitConfig(repoRoot, ["--unset", key]);
  return true;
}

async function editLocalGitConfig(repoRoot: string, args: readonly string[]): Promise<void> {
  const path = resolveCheckoutConfig(locateGitDir(repoRoot));
  // Git would follow the link and write to its target.
  if (findEntry(path)?.isSymbolicLink()) throw new Error(`The repository's Git settings are a link: ${path}`);
  await runGit(repoRoot, ["config", "--file", path, ...args]);
}

import { lstat, realpath } from "node:fs/promises";
import { join } from "node:path";
import { runCommand } from "./run-command.ts";
import { streamNullSeparatedCommand } from "./stream-null-separated-command.ts";

const TIMEOUT_MS = 30_000;

/**
 * Arguments that keep git from running the filters and hooks that a repository's own settings name, or those of its
 * submodules, into which git looks as well. What the person's settings name stays on.
 */
export async function overrideRepositoryPrograms(repoRoot: string): Promise<string[]> {
  const lists: string[] = [];
  const seen = new Set<string>();
  const waiting = [repoRoot];
  for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
    const place = await realpath(folder);
    // A link can lead back to where git has been.
    if (seen.has(place)) continue;
    seen.add(place);
    const [{ stdout }, submodules] = await Promise.all([
      runCommand("git", ["config", "--list", "--show-scope", "-z"], { cwd: place, timeoutMs: TIMEOUT_MS }),
      listSubmodules(place),
    ]);
    lists.push(stdout);
    waiting.push(...submodules);
  }
  return buildProgramOverrides(lists);
}

/** Takes what `git config --list --show-scope -z` prints. */
export function buildProgramOverrides(configLists: readonly string[]): string[] {
  const named = new Set<string>();
  const personal = new Map<string, string>();
  for (const list of configLists) {
    const items = list.split("\0");
    for (let index = 0; index + 1 < items.length; index += 2) {
      const [key = "", ...lines] = items[index + 1]!.split("\n");
      if (!/^(?:filter|hook)\./.test(key)) continue;
      if (items[index] === "local" || items[index] === "worktree") named.add(key);
      // A key without a value is a plain "yes".
      else personal.set(key, lines.length > 0 ? lines.join("\n") : "true");
    }
  }
  return [...named].flatMap((key) => overrideKey(key, personal.get(key) ?? ""));
}

function overrideKey(key: string, value: string): string[] {
  // Git would end the name there and leave the setting as it is.
  if (key.includes("=")) throw new Error("This repository's Git settings name a program that can't be turned off.");
  if (key.startsWith("filter.")) return ["-c", `${key}=${value}`];
  return key.endsWith(".command") ? ["-c", `${key.slice(0, -".command".length)}.enabled=false`] : [];
}

/** The submodules that are checked out. */
async function listSubmodules(repoRoot: string): Promise<string[]> {
  const folders: string[] = [];
  await streamNullSeparatedCommand("git", ["ls-files", "--stage", "-z"], {
    cwd: repoRoot,
    onEntry(entry) {
      if (!entry.startsWith("160000 ")) return;
      const folder = join(repoRoot, entry.slice(entry.indexOf("\t") + 1));
      return lstat(join(folder, ".git")).then(
        () => void folders.push(folder),
        () => {},
      );
    },
  });
  return folders;
}

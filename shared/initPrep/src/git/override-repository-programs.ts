import { realpath } from "node:fs/promises";
import { listSubmodules } from "./list-submodules.ts";
import { maySettingsHold } from "./may-settings-hold.ts";
import { runGit } from "./run-command.ts";

/** Settings that name a program which git runs when it compares or writes files, and the value that turns it off. */
const PROGRAM_SETTINGS = [
  { pattern: /^filter\..*\.(?:clean|process|required|smudge)$/s, none: "" },
  // Git LFS runs these. Git LFS itself is a filter that stays on if the person's own settings have it.
  { pattern: /^lfs\.extension\..*\.(?:clean|smudge)$/s, none: "cat" },
  // Hooks in settings came with git 2.54.
  { pattern: /^hook\..*\.command$/s, none: "true" },
];

/**
 * Arguments that keep git from running programs that the settings of a repository or its submodules name. Programs
 * that the person's own settings name stay on.
 */
export async function overrideRepositoryPrograms(repoRoot: string): Promise<string[]> {
  const configLists: string[] = [];
  const seen = new Set<string>();
  const waiting = [repoRoot];
  for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
    const place = await realpath(folder);
    // A link can lead back to a folder that was already visited.
    if (seen.has(place)) continue;
    seen.add(place);
    const [configList, submodules] = await Promise.all([
      maySettingsHold(place, /\[(?:filter|hook|lfs)/i) ? runGit(place, ["config", "--list", "--show-scope", "-z"]) : "",
      listSubmodules(place),
    ]);
    configLists.push(configList);
    waiting.push(...submodules.map(({ folder }) => folder));
  }
  return buildProgramOverrides(configLists);
}

/** Takes what `git config --list --show-scope -z` prints. */
export function buildProgramOverrides(configLists: readonly string[]): string[] {
  const named = new Set<string>();
  const personal = new Map<string, string>();
  for (const list of configLists) {
    const items = list.split("\0");
    for (let index = 0; index + 1 < items.length; index += 2) {
      const [key = "", ...lines] = items[index + 1]!.split("\n");
      if (items[index] === "local" || items[index] === "worktree") named.add(key);
      // A key without a value means true.
      else personal.set(key, lines.length > 0 ? lines.join("\n") : "true");
    }
  }
  return [...named].flatMap((key) => {
    const setting = PROGRAM_SETTINGS.find(({ pattern }) => pattern.test(key));
    if (!setting) return [];
    // Can't be turned off: git would end the key at the "=", or read another key.
    if (/[=\ufffd]/.test(key))
      throw new Error("This repository's Git settings name a program that can't be turned off.");
    return ["-c", `${key}=${personal.get(key) ?? setting.none}`];
  });
}

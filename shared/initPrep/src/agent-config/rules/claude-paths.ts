import { join, resolve } from "node:path";

/** Claude Code's home, and the folder that a person may have named in its place. */
export interface ClaudeHome {
  homeDir: string;
  configuredConfigDir: string | null;
}

export function resolveClaudeConfigDirCandidates({ homeDir, configuredConfigDir }: ClaudeHome): string[] {
  return configuredConfigDir
    ? uniqueStrings([configuredConfigDir, join(configuredConfigDir, ".claude")])
    : [join(homeDir, ".claude")];
}

export function resolveClaudeStateBaseDir({ homeDir, configuredConfigDir }: ClaudeHome): string {
  return configuredConfigDir ?? homeDir;
}

/** Where its state file may lie, the likeliest place first. */
export function buildClaudeStateCandidatePaths({
  stateVariantPaths,
  ...home
}: ClaudeHome & {
  /** Further state files beside the usual one. */
  stateVariantPaths: readonly string[];
}): string[] {
  const configDirs = resolveClaudeConfigDirCandidates(home);
  return uniqueStrings([
    ...configDirs.map((dir) => join(dir, ".config.json")),
    join(resolveClaudeStateBaseDir(home), ".claude.json"),
    ...stateVariantPaths,
    ...configDirs.map((dir) => join(dir, ".claude.json")),
  ]);
}

/** The forms in which the state file may name a project's folder. */
export function normalizeLocalRepoRootCandidates(localRepoRoot: string): string[] {
  const root = localRepoRoot.trim();
  if (!root) return [];
  return uniqueStrings([root, root.match(/^.*[^/]/s)?.[0] ?? root, resolve(root)]);
}

function uniqueStrings(texts: readonly string[]): string[] {
  return [...new Set(texts.map((text) => text.trim()).filter(Boolean))];
}

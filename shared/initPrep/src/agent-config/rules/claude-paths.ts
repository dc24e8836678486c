import { join, resolve } from "node:path";

/** The home folder, and the settings folder that the person may have set in `CLAUDE_CONFIG_DIR`. */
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

/** Where Claude Code's state file may lie. The first file that exists counts. */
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

/** The spellings of a project's path that the state file may use. */
export function normalizeLocalRepoRootCandidates(localRepoRoot: string): string[] {
  const root = localRepoRoot.trim();
  if (!root) return [];
  return uniqueStrings([root, root.match(/^.*[^/]/s)?.[0] ?? root, resolve(root)]);
}

function uniqueStrings(texts: readonly string[]): string[] {
  return [...new Set(texts.map((text) => text.trim()).filter(Boolean))];
}

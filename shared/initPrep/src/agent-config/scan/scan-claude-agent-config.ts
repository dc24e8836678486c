import { readdir, realpath } from "node:fs/promises";
import { join } from "node:path";
import { readText } from "@orvane/forgebay-core/read-value";
import { holdsSignIns } from "../../project/personal-places.ts";
import type { AgentConfigItem } from "../agent-config-item.ts";
import { classifyClaudeAgentConfig } from "../rules/classify-claude-agent-config.ts";
import {
  buildClaudeStateCandidatePaths,
  type ClaudeHome,
  resolveClaudeConfigDirCandidates,
  resolveClaudeStateBaseDir,
} from "../rules/claude-paths.ts";
import { buildClaudeHooksItem, buildClaudePermissionsItem } from "../rules/claude-settings.ts";
import { parseJsonRecordBestEffort } from "../rules/parse-json-record.ts";
import { buildClaudePortableFileItems } from "../rules/portable-file-items.ts";
import { readFileIfExists, statIfExists } from "./read-file-if-exists.ts";
import { scanFileItems } from "./scan-file-items.ts";
import { withLocalItemMetadata } from "./with-local-item-metadata.ts";

export async function scanClaudeAgentConfig({
  env,
  homeDir,
  localRepoRoot,
  individualSkills,
}: {
  env: NodeJS.ProcessEnv;
  homeDir: string;
  localRepoRoot: string | null;
  individualSkills: boolean;
}): Promise<{
  items: AgentConfigItem[];
  parseWarnings: string[];
  sources: { statePath: string | null; settingsPath: string | null };
}> {
  const home = { homeDir, configuredConfigDir: readText(env.CLAUDE_CONFIG_DIR) || null };
  const configDirs = resolveClaudeConfigDirCandidates(home);
  const inConfigDirs = (name: string) => configDirs.map((dir) => join(dir, name));

  const stateFile = await findFirstExistingFile(
    buildClaudeStateCandidatePaths({ ...home, stateVariantPaths: await listClaudeStateVariantPaths(home) }),
    // The state file itself holds API keys, but isn't copied: only its allowlisted settings travel.
    { travelsWhole: false },
  );
  const settingsFile = await findFirstExistingFile(inConfigDirs("settings.json"));
  const [statePath, settingsPath] = [stateFile?.path ?? null, settingsFile?.path ?? null];
  const state = parseJsonRecordBestEffort(stateFile?.content ?? null, statePath ?? "");
  const settings = parseJsonRecordBestEffort(settingsFile?.content ?? null, settingsPath ?? "");

  const files = buildClaudePortableFileItems({
    claudeMdPath: (await findFirstExistingFile(inConfigDirs("CLAUDE.md")))?.path ?? null,
    settingsPath,
    skillsPath: await findFirstExistingDirectory(inConfigDirs("skills")),
    commandsPath: await findFirstExistingDirectory(inConfigDirs("commands")),
    agentsPath: await findFirstExistingDirectory(inConfigDirs("agents")),
  });
  if (settingsPath) {
    const parts = [buildClaudeHooksItem, buildClaudePermissionsItem].map((build) => build(settings.data, settingsPath));
    files.push(...parts.filter((item) => item !== null));
  }
  const servers = stateFile
    ? classifyClaudeAgentConfig({ localState: state.data, localRepoRoot }).map((item) =>
        withLocalItemMetadata({ ...item, path: stateFile.path }, { kind: "claude_state", sourcePath: stateFile.path }),
      )
    : [];
  return {
    items: [...(await scanFileItems(files, "claude_file", individualSkills)), ...(await Promise.all(servers))],
    parseWarnings: [...state.parseWarnings, ...settings.parseWarnings],
    sources: { statePath, settingsPath },
  };
}

/** Lists state files under the names that other builds of Claude Code use. */
async function listClaudeStateVariantPaths(home: ClaudeHome): Promise<string[]> {
  const baseDir = resolveClaudeStateBaseDir(home);
  const entries = await readdir(baseDir, { withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isFile() && /^\.claude.+\.json$/s.test(entry.name))
    .map(({ name }) => join(baseDir, name))
    .sort((a, b) => a.localeCompare(b));
}

async function findFirstExistingFile(
  paths: readonly string[],
  { travelsWhole = true } = {},
): Promise<{ path: string; content: Buffer } | null> {
  for (const path of paths) {
    const content = await readFileIfExists(path);
    // Skips links to the person's own sign-in, which a cloned settings folder may contain.
    if (content && !(travelsWhole && (await holdsSignIns(await realpath(path))))) return { path, content };
  }
  return null;
}

async function findFirstExistingDirectory(paths: readonly string[]): Promise<string | null> {
  for (const path of paths) {
    if ((await statIfExists(path))?.isDirectory()) return path;
  }
  return null;
}

import { homedir } from "node:os";
import type { AgentConfigItem } from "./agent-config-item.ts";
import type { AgentConfigSelection } from "./agent-config-selection.ts";
import { buildCredentialFileItems } from "./scan/credential-file-items.ts";
import { scanClaudeAgentConfig } from "./scan/scan-claude-agent-config.ts";
import { scanCodexAgentConfig } from "./scan/scan-codex-agent-config.ts";

export const AGENT_CONFIG_SCAN_VERSION = 2;

export interface DesktopAgentConfigScan {
  agentConfig: AgentConfigScanResult;
  /** What travels unless the person decides otherwise. */
  agentConfigSelection: AgentConfigSelection;
}

/** A type, not an interface, so that it can be passed as a `JsonRecord`. */
export type AgentConfigScanResult = {
  version: typeof AGENT_CONFIG_SCAN_VERSION;
  items: AgentConfigItem[];
  parseWarnings: string[];
  scannedAt: string;
  /** A path is null if the file doesn't exist. Has no paths if the scan failed. */
  sources: {
    claude?: { statePath: string | null; settingsPath: string | null };
    codex?: { configPath: string | null };
  };
  /** Leaves out single skills: the skills folder's size includes them. */
  totalSizeBytes: number;
};

/** Lists the settings of coding agents on this computer. Writes nothing. Fails if a file can't be read. */
export async function scanDesktopAgentConfig({
  env = process.env,
  homeDir = homedir(),
  localRepoRoot = null,
  log = console.info,
  individualSkills = false,
}: {
  env?: NodeJS.ProcessEnv;
  homeDir?: string;
  localRepoRoot?: string | null;
  log?: (tag: string, summary: Record<string, unknown>) => void;
  /** Also lists each skill by itself, so that people can choose among them. */
  individualSkills?: boolean;
} = {}): Promise<DesktopAgentConfigScan> {
  const scannedAt = new Date().toISOString();
  const claude = await scanClaudeAgentConfig({ env, homeDir, localRepoRoot, individualSkills });
  const codex = await scanCodexAgentConfig({ homeDir, individualSkills });
  const items = [...claude.items, ...codex.items];
  const credentialFiles = await buildCredentialFileItems(items);
  items.push(...credentialFiles);

  const parseWarnings = [...claude.parseWarnings, ...codex.parseWarnings];
  const totalSizeBytes = items
    .filter(({ source }) => source.kind !== "agent_skill")
    .reduce((sum, { sizeBytes }) => sum + sizeBytes, 0);
  log("[desktop-agent-config-scan]", {
    itemCount: items.length,
    credentialFileCount: credentialFiles.length,
    countsByCategory: countByCategory(items),
    parseWarningCount: parseWarnings.length,
    totalSizeBytes,
  });
  return {
    agentConfig: {
      version: AGENT_CONFIG_SCAN_VERSION,
      items,
      parseWarnings,
      scannedAt,
      sources: { claude: claude.sources, codex: codex.sources },
      totalSizeBytes,
    },
    agentConfigSelection: Object.fromEntries(items.map(({ id, defaultSelected }) => [id, defaultSelected])),
  };
}

/** Stands in for a scan that failed. */
export function createEmptyDesktopAgentConfigScan(): DesktopAgentConfigScan {
  return {
    agentConfig: {
      version: AGENT_CONFIG_SCAN_VERSION,
      items: [],
      parseWarnings: [],
      scannedAt: new Date().toISOString(),
      sources: {},
      totalSizeBytes: 0,
    },
    agentConfigSelection: {},
  };
}

function countByCategory(items: readonly AgentConfigItem[]): Record<string, number> {
  const counts: Record<string, number> = {};
  for (const { category } of items) counts[category] = (counts[category] ?? 0) + 1;
  return counts;
}

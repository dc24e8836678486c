import { isRecord, type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";
import { parse, stringify, TomlError } from "smol-toml";
import type { ClassifiedAgentConfigItem } from "../agent-config-item.ts";
import { CODEX_PORTABLE_TOP_LEVEL_ALLOWLIST, copyAllowlistedKeys } from "./allowlisted-keys.ts";
import { classifyMcpServerPortability } from "./classify-mcp-server-portability.ts";
import { collectMcpSecretRefs } from "./mcp-secret-refs.ts";
import { describePlace, type ParsedConfig } from "./parse-json-record.ts";

export const CODEX_SETTINGS_ITEM_ID = "codex:settings";

const CONFIG_PATH = "~/.codex/config.toml";

/** The part of Codex's settings that may travel. Integers are BigInts, so that 1 stays distinct from 1.0. */
export interface CodexImportConfig {
  portablePrefs: JsonRecord;
  mcpServers: Record<string, JsonRecord>;
}

export function parseCodexConfigToml(content: string | null, sourcePath = CONFIG_PATH): ParsedConfig {
  if (!content) return { data: null, parseWarnings: [] };
  try {
    return { data: { ...parse(content, { integersAsBigInt: true }) }, parseWarnings: [] };
  } catch (error) {
    // Reports only the place: the parser's own message quotes the lines around the error, which may hold secrets.
    const place = describePlace(error instanceof TomlError ? error : null);
    return { data: null, parseWarnings: [`${sourcePath}: Invalid TOML${place}.`] };
  }
}

export function extractCodexImportConfig(config: Readonly<JsonRecord> | null): CodexImportConfig {
  const servers = Object.entries(readRecord(config?.mcp_servers)).filter(([, server]) => isTable(server));
  return {
    portablePrefs: copyAllowlistedKeys(config ?? {}, CODEX_PORTABLE_TOP_LEVEL_ALLOWLIST),
    mcpServers: Object.fromEntries(servers.map(([name, server]) => [name, { ...(server as JsonRecord) }])),
  };
}

export function classifyCodexAgentConfig({ config }: { config: CodexImportConfig }): ClassifiedAgentConfigItem[] {
  const items: ClassifiedAgentConfigItem[] = [];
  const common = { agent: "codex", path: CONFIG_PATH, parentItemId: null } as const;
  if (Object.keys(config.portablePrefs).length > 0) {
    items.push({
      ...common,
      id: CODEX_SETTINGS_ITEM_ID,
      category: "settings",
      label: "Codex settings",
      portability: "portable",
      defaultSelected: true,
      reason: "Portable Codex preferences.",
      secretRefs: [],
    });
  }
  for (const [name, server] of Object.entries(config.mcpServers)) {
    items.push({
      ...common,
      id: `codex:mcp:${name}`,
      category: "mcp_server",
      label: name,
      secretRefs: collectMcpSecretRefs(server),
      ...classifyMcpServerPortability(server),
    });
  }
  return items;
}

export function renderCodexImportConfig({ portablePrefs, mcpServers }: CodexImportConfig): string {
  const hasServers = Object.keys(mcpServers).length > 0;
  return stringify({ ...portablePrefs, ...(hasServers ? { mcp_servers: mcpServers } : {}) }, { numbersAsFloat: true });
}

/** The parser turns dates into `Date` objects, which aren't tables. */
function isTable(value: unknown): value is JsonRecord {
  return isRecord(value) && !(value instanceof Date);
}

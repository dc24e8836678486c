import { getSourcePath } from "../agent-config-item.ts";
import {
  CODEX_SETTINGS_ITEM_ID,
  type CodexImportConfig,
  extractCodexImportConfig,
  parseCodexConfigToml,
  renderCodexImportConfig,
} from "../rules/codex-config.ts";
import { readFileIfExists } from "../scan/read-file-if-exists.ts";
import { addStagingWarning } from "./agent-config-manifest.ts";
import { type AgentConfigStaging, stageAgentConfigTextPayload } from "./agent-config-staging.ts";
import { applyAgentConfigCredentialHandling } from "./apply-agent-config-credential-handling.ts";

const CODEX_MCP_ID_PREFIX = "codex:mcp:";

/** Writes Codex's settings for the machine, if there are any. Returns the payload's path. */
export async function buildCodexConfigPayload(staging: AgentConfigStaging): Promise<string | null> {
  const { manifest, selectedItems } = staging;
  const includePrefs = selectedItems.some(({ id }) => id === CODEX_SETTINGS_ITEM_ID);
  const items = selectedItems.filter(({ agent, category }) => agent === "codex" && category === "mcp_server");
  if (!includePrefs && items.length === 0) return null;

  const sourcePath = selectedItems
    .filter(({ source }) => source.kind === "codex_config")
    .map(getSourcePath)
    .find(Boolean);
  const content = sourcePath ? await readFileIfExists(sourcePath) : null;
  const { data, parseWarnings } = parseCodexConfigToml(content?.toString("utf8") ?? null, sourcePath);
  manifest.parseWarnings.push(...parseWarnings);
  const local = extractCodexImportConfig(data);

  const selected: CodexImportConfig = { portablePrefs: includePrefs ? local.portablePrefs : {}, mcpServers: {} };
  for (const item of items) {
    const serverName = item.id.slice(CODEX_MCP_ID_PREFIX.length);
    const serverConfig = Object.hasOwn(local.mcpServers, serverName) ? local.mcpServers[serverName] : null;
    if (!serverConfig) {
      addStagingWarning(manifest, item.id, "codex_mcp_source_missing");
      continue;
    }
    const config = await applyAgentConfigCredentialHandling(staging, { item, serverConfig, serverName });
    selected.mcpServers = { ...selected.mcpServers, [serverName]: config };
  }
  if (Object.keys({ ...selected.portablePrefs, ...selected.mcpServers }).length === 0) return null;
  return stageAgentConfigTextPayload(staging, {
    content: renderCodexImportConfig(selected),
    label: "Codex config payload",
    payloadPath: "agent-config/codex/config.toml",
  });
}

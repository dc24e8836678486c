import { isRecord, type JsonRecord, readNumber } from "@orvane/forgebay-core/read-value";
import { type AgentConfigSelection, readAgentConfigItems } from "./agent-config-selection.ts";
import { buildClaudeHooksItem, CLAUDE_HOOKS_ITEM_ID, CLAUDE_SETTINGS_ITEM_ID } from "./rules/claude-settings.ts";
import { parseJsonRecordBestEffort } from "./rules/parse-json-record.ts";
import { readFileIfExists } from "./scan/read-file-if-exists.ts";
import { withLocalItemMetadata } from "./scan/with-local-item-metadata.ts";
import { AGENT_CONFIG_SCAN_VERSION } from "./scan-desktop-agent-config.ts";

interface StoredScan {
  agentConfig?: Readonly<JsonRecord> | null;
  agentConfigSelection?: AgentConfigSelection | null;
}

/** Adds an item for Claude Code's hooks to scans of version 1, which counted them among its settings. */
export async function upgradeDesktopAgentConfigScan(stored: StoredScan): Promise<StoredScan> {
  const { agentConfig, agentConfigSelection } = stored;
  if (agentConfig?.version !== 1 || !Array.isArray(agentConfig.items)) return stored;

  const settings = readAgentConfigItems(agentConfig).find(({ id }) => id === CLAUDE_SETTINGS_ITEM_ID);
  const upgraded = { ...agentConfig, version: AGENT_CONFIG_SCAN_VERSION };
  const hooks = await scanHooks(settings?.source.sourcePath || settings?.path);
  if (!hooks) return { agentConfig: upgraded, agentConfigSelection };

  const place = agentConfig.items.findIndex((item) => isRecord(item) && item.id === CLAUDE_SETTINGS_ITEM_ID) + 1;
  return {
    agentConfig: {
      ...upgraded,
      items: agentConfig.items.toSpliced(place, 0, hooks),
      totalSizeBytes: readNumber(agentConfig.totalSizeBytes, 0, Number.POSITIVE_INFINITY, 0) + hooks.sizeBytes,
    },
    agentConfigSelection: {
      ...agentConfigSelection,
      [CLAUDE_HOOKS_ITEM_ID]: agentConfigSelection?.[CLAUDE_SETTINGS_ITEM_ID] === true && hooks.defaultSelected,
    },
  };
}

async function scanHooks(settingsPath: string | undefined) {
  if (!settingsPath) return null;
  const { data } = parseJsonRecordBestEffort(await readFileIfExists(settingsPath), settingsPath);
  const hooks = buildClaudeHooksItem(data, settingsPath);
  return hooks && withLocalItemMetadata(hooks, { kind: "claude_file", sourcePath: settingsPath });
}

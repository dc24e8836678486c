import { type AgentConfigItem, getSourcePath } from "../agent-config-item.ts";
import {
  CLAUDE_HOOKS_ITEM_ID,
  CLAUDE_SETTINGS_ITEM_ID,
  selectClaudeSettingsForForgebay,
} from "../rules/claude-settings.ts";
import { parseJsonRecordBestEffort } from "../rules/parse-json-record.ts";
import { readFileIfExists } from "../scan/read-file-if-exists.ts";
import { type AgentConfigStaging, stageAgentConfigJsonPayload } from "./agent-config-staging.ts";

/** Writes Claude Code's settings for the machine, even if this computer's are gone. Returns the payload's path. */
export async function stageClaudeSettingsPayload(staging: AgentConfigStaging, item: AgentConfigItem): Promise<string> {
  const { manifest, selectedItemIds } = staging;
  const sourcePath = getSourcePath(item);
  const settings = parseJsonRecordBestEffort(sourcePath ? await readFileIfExists(sourcePath) : null, sourcePath);
  manifest.parseWarnings.push(...settings.parseWarnings);
  const payloadPath = await stageAgentConfigJsonPayload(staging, {
    content: selectClaudeSettingsForForgebay({
      settings: settings.data,
      includeSettings: selectedItemIds.has(CLAUDE_SETTINGS_ITEM_ID),
      includeHooks: selectedItemIds.has(CLAUDE_HOOKS_ITEM_ID),
    }),
    label: "Claude settings payload",
    payloadPath: "agent-config/claude/settings.json",
  });
  manifest.files.push({
    itemId: item.id,
    agent: item.agent,
    category: item.category,
    label: item.label,
    sourcePath: sourcePath || null,
    payloadPath,
    targetPath: "~/.claude/settings.json",
    operation: "write_json_file",
  });
  return payloadPath;
}

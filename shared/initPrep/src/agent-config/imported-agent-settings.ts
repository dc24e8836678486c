import type { JsonRecord } from "@orvane/forgebay-core/read-value";
import { type AgentConfigItem, getSourcePath } from "./agent-config-item.ts";
import { readClaudePermissionRules } from "./rules/claude-settings.ts";
import { parseJsonRecordBestEffort } from "./rules/parse-json-record.ts";
import { readFileIfExists } from "./scan/read-file-if-exists.ts";

/** Settings that the service saves with the project. They aren't copied to the machine. */
export interface ImportedAgentSetting {
  agent: "claude";
  /** JSON text. */
  content: string;
}

/** Adds the settings taken over from this computer to the project configuration of an init job. */
export function withImportedAgentSettings({
  projectConfigurationInput,
  agentSettings,
}: {
  projectConfigurationInput: Readonly<JsonRecord> | null | undefined;
  agentSettings: readonly ImportedAgentSetting[];
}): Readonly<JsonRecord> | null | undefined {
  if (agentSettings.length === 0) return projectConfigurationInput;
  const input = projectConfigurationInput ?? {
    version: 1,
    projectDefaults: {},
    projectSetupInstructions: "",
    projectSetupInstructionsVersion: 0,
  };
  return { ...input, agentSettings };
}

/** Reads the person's permission rules (allow, ask, deny) from Claude Code's settings. */
export async function readClaudePermissionAgentSettings(item: AgentConfigItem): Promise<ImportedAgentSetting[]> {
  const sourcePath = getSourcePath(item);
  const { data } = parseJsonRecordBestEffort(sourcePath ? await readFileIfExists(sourcePath) : null, sourcePath);
  const permissions = readClaudePermissionRules(data);
  return permissions ? [{ agent: "claude", content: `${JSON.stringify({ permissions }, null, 2)}\n` }] : [];
}

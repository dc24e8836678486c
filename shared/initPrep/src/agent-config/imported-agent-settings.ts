import type { JsonRecord } from "@orvane/forgebay-core/read-value";
import { type AgentConfigItem, getSourcePath } from "./agent-config-item.ts";
import { readClaudePermissionRules } from "./rules/claude-settings.ts";
import { parseJsonRecordBestEffort } from "./rules/parse-json-record.ts";
import { readFileIfExists } from "./scan/read-file-if-exists.ts";

/** Settings that the service keeps with the project, rather than the machine. */
export interface ImportedAgentSetting {
  agent: "claude";
  /** JSON text. */
  content: string;
}

/** The project configuration that starts an init, with the settings taken over from this computer. */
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

/** What Claude Code may do by itself, must ask for and must not do. */
export async function readClaudePermissionAgentSettings(item: AgentConfigItem): Promise<ImportedAgentSetting[]> {
  const sourcePath = getSourcePath(item);
  const { data } = parseJsonRecordBestEffort(sourcePath ? await readFileIfExists(sourcePath) : null, sourcePath);
  const permissions = readClaudePermissionRules(data);
  return permissions ? [{ agent: "claude", content: `${JSON.stringify({ permissions }, null, 2)}\n` }] : [];
}

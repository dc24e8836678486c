import type { Agent, AgentConfigFileWarning, AgentConfigItem } from "../agent-config-item.ts";
import type { McpSecretRef } from "../rules/mcp-secret-refs.ts";

/** Tells the machine what to install where. Lists only payloads that were staged completely. */
export interface AgentConfigManifest {
  version: 1;
  generatedAt: string;
  selectedItemIds: string[];
  files: AgentConfigManifestFile[];
  claude: { statePayloadPath: string | null; settingsPayloadPath: string | null };
  codex: { configPayloadPath: string | null };
  credentialFiles: StagedCredentialFile[];
  omittedCredentialRefs: OmittedCredentialRef[];
  reauthEntries: AgentConfigReauthEntry[];
  parseWarnings: string[];
  warnings: AgentConfigStagingWarning[];
}

export interface AgentConfigManifestFile extends Pick<AgentConfigItem, "agent" | "category" | "label"> {
  itemId: string;
  sourcePath: string | null;
  /** Relative to the staging folder. */
  payloadPath: string;
  /** On the machine, where "~" is the home folder. */
  targetPath: string;
  operation: "write_json_file" | "merge_directory" | "write_file";
}

export interface StagedCredentialFile {
  itemId: string;
  parentItemId: string | null;
  sourcePath: string;
  payloadPath: string;
  remoteTargetPath: string;
  secretRef: McpSecretRef | null;
}

/** A credential file that an MCP server lacks on the machine. */
export interface OmittedCredentialRef {
  parentItemId: string;
  agent: Agent;
  serverName: string;
  keyPath: string[];
  label: string;
  reason: "credential_file_not_found" | "credential_file_not_selected";
}

/** An MCP server that the person has to sign in to, or to repair, on the machine. */
export interface AgentConfigReauthEntry {
  id: string;
  agent: Agent;
  serverName: string;
  serverUrl: string | null;
  sourceItemId: string;
  status: "needs_reauth" | "manual_repair";
}

export type AgentConfigStagingWarning = { itemId: string } & (
  | AgentConfigFileWarning
  | { code: keyof typeof STAGING_WARNINGS; message: string }
);

const STAGING_WARNINGS = {
  unsupported_file_item: "Selected agent-config file item is not supported by bundle staging.",
  missing_source_path: "Selected agent-config item has no source path.",
  source_path_missing: "Selected agent-config source was not available at bundle time.",
  invalid_claude_mcp_item_id: "Selected Claude MCP item id did not include a server name.",
  claude_mcp_source_missing: "Selected Claude MCP server was not present at bundle time.",
  codex_mcp_source_missing: "Selected Codex MCP server was not present at bundle time.",
  missing_credential_source: "Selected credential-file item has no source path.",
  credential_source_missing: "Selected credential-file source was not available at bundle time.",
};

export function createEmptyManifest(): AgentConfigManifest {
  return {
    version: 1,
    generatedAt: new Date().toISOString(),
    selectedItemIds: [],
    files: [],
    claude: { statePayloadPath: null, settingsPayloadPath: null },
    codex: { configPayloadPath: null },
    credentialFiles: [],
    omittedCredentialRefs: [],
    reauthEntries: [],
    parseWarnings: [],
    warnings: [],
  };
}

/** Records that an item, or a part of it, stays behind. */
export function addStagingWarning(
  manifest: AgentConfigManifest,
  itemId: string,
  code: keyof typeof STAGING_WARNINGS,
): void {
  manifest.warnings.push({ itemId, code, message: STAGING_WARNINGS[code] });
}

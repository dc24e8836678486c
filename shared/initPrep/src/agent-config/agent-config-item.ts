import type { McpSecretRef } from "./rules/mcp-secret-refs.ts";

/** One piece of the person's agent settings, which travels as a whole or not at all. */
export interface AgentConfigItem extends ClassifiedAgentConfigItem {
  /** The labels of the secrets in it; never a value. */
  maskedSecret: string | null;
  sizeBytes: number;
  fileWarnings: ItemFileWarning[];
  source: AgentConfigItemSource;
}

/** What the rules say of an item, before anybody has looked at its files. */
export interface ClassifiedAgentConfigItem {
  id: string;
  agent: Agent;
  category: "memory_file" | "settings" | "skill" | "command" | "subagent" | "mcp_server" | "credential_file";
  portability: Portability;
  defaultSelected: boolean;
  /** For the person who chooses. */
  reason: string;
  label: string;
  path: string;
  /** The MCP server that names a credential file. */
  parentItemId: string | null;
  secretRefs: readonly McpSecretRef[];
}

export type Agent = "claude" | "codex";

/** Copied as it is; needs a new sign-in on the machine; or leans on something of this computer. */
export type Portability = "portable" | "needs_reauth" | "local_risk";

export type AgentConfigItemSource =
  | { kind: "claude_file" | "codex_file" | "claude_state" | "codex_config"; sourcePath: string }
  | { kind: "agent_skill"; sourcePath: string; relativePath: string }
  | { kind: "credential_file"; sourcePath: string; parentItemId: string; secretRef: McpSecretRef };

export interface AgentConfigFileWarning {
  /** Below the folder that was walked; empty for itself. */
  relativePath: string;
  code: "symlink_target_missing" | "symlink_cycle" | "external_symlink";
  message: string;
}

/** A skill of its own has no path: it lies elsewhere than the folder that was walked. */
type ItemFileWarning = Omit<AgentConfigFileWarning, "relativePath"> & Partial<AgentConfigFileWarning>;

/** Empty when a saved scan names none. */
export function getSourcePath({ path, source }: AgentConfigItem): string {
  return source.sourcePath || path || "";
}

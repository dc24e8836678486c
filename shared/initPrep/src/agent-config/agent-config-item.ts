import type { McpSecretRef } from "./rules/mcp-secret-refs.ts";

/** One piece of the person's agent settings, which travels as a whole or not at all. */
export interface AgentConfigItem extends ClassifiedAgentConfigItem {
  /** The labels of the item's secrets, never their values. */
  maskedSecret: string | null;
  sizeBytes: number;
  fileWarnings: ItemFileWarning[];
  source: AgentConfigItemSource;
}

/** An item as the rules classify it, before its files are measured and checked. */
export interface ClassifiedAgentConfigItem {
  id: string;
  agent: Agent;
  category: "memory_file" | "settings" | "skill" | "command" | "subagent" | "mcp_server" | "credential_file";
  portability: Portability;
  defaultSelected: boolean;
  /** Shown to the person who chooses what travels. */
  reason: string;
  label: string;
  path: string;
  /** For a credential file: the item id of the MCP server that uses it. */
  parentItemId: string | null;
  secretRefs: readonly McpSecretRef[];
}

export type Agent = "claude" | "codex";

/** Whether the copy works as it is, needs a new sign-in, or may need programs or files of this computer. */
export type Portability = "portable" | "needs_reauth" | "local_risk";

export type AgentConfigItemSource =
  | { kind: "claude_file" | "codex_file" | "claude_state" | "codex_config"; sourcePath: string }
  | { kind: "agent_skill"; sourcePath: string; relativePath: string }
  | { kind: "credential_file"; sourcePath: string; parentItemId: string; secretRef: McpSecretRef };

export interface AgentConfigFileWarning {
  /** Relative to the folder that was walked; empty for that folder itself. */
  relativePath: string;
  code: "symlink_target_missing" | "symlink_cycle" | "external_symlink";
  message: string;
}

/** Warnings about skills have no `relativePath`: even a single skill's would begin at the folder of all skills. */
type ItemFileWarning = Omit<AgentConfigFileWarning, "relativePath"> & Partial<AgentConfigFileWarning>;

/** Returns an empty string if a saved scan lacks the path. */
export function getSourcePath({ path, source }: AgentConfigItem): string {
  return source.sourcePath || path || "";
}

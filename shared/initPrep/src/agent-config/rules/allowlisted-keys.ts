import type { JsonRecord } from "@orvane/forgebay-core/read-value";

/** Keys of Claude Code's state file that may travel. The account and the API keys in it are not among them. */
export const CLAUDE_DESKTOP_ROOT_ALLOWLIST = [
  "theme",
  "preferredNotifChannel",
  "verbose",
  "editorMode",
  "autoCompactEnabled",
  "showTurnDuration",
  "diffTool",
  "todoFeatureEnabled",
  "showExpandedTodos",
  "showSpinnerTree",
  "messageIdleNotifThresholdMs",
  "autoConnectIde",
  "autoInstallIdeExtension",
  "fileCheckpointingEnabled",
  "terminalProgressBarEnabled",
  "respectGitignore",
  "hasCompletedOnboarding",
  "lastOnboardingVersion",
  "installMethod",
  "shiftEnterKeyBindingInstalled",
  "optionAsMetaKeyInstalled",
  "hasUsedBackslashReturn",
  "teammateMode",
  "mcpServers",
] as const;

/** Keys that may travel from a project's entry in Claude Code's state file. */
export const CLAUDE_PROJECT_ALLOWLIST = [
  "allowedTools",
  "mcpContextUris",
  "mcpServers",
  "enabledMcpjsonServers",
  "disabledMcpjsonServers",
  "hasTrustDialogAccepted",
  "projectOnboardingSeenCount",
  "hasClaudeMdExternalIncludesApproved",
  "hasClaudeMdExternalIncludesWarningShown",
  "hasCompletedProjectOnboarding",
] as const;

/** Keys of Codex's settings that may travel, besides its MCP servers. */
export const CODEX_PORTABLE_TOP_LEVEL_ALLOWLIST = [
  "model",
  "model_reasoning_effort",
  "model_reasoning_summary",
  "model_verbosity",
  "disable_response_storage",
  "file_opener",
  "hide_agent_reasoning",
  "show_raw_agent_reasoning",
] as const;

/** The copy has its keys in the order of `allowedKeys`. */
export function copyAllowlistedKeys(source: Readonly<JsonRecord>, allowedKeys: readonly string[]): JsonRecord {
  return Object.fromEntries(allowedKeys.filter((key) => Object.hasOwn(source, key)).map((key) => [key, source[key]]));
}

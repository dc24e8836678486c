import { asRecord, isRecord, type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";
import type { ClassifiedAgentConfigItem } from "../agent-config-item.ts";

export const CLAUDE_SETTINGS_ITEM_ID = "claude:settings";
export const CLAUDE_HOOKS_ITEM_ID = "claude:hooks";
export const CLAUDE_PERMISSIONS_ITEM_ID = "claude:permissions";

const CLAUDE_PERMISSION_RULE_KINDS = ["allow", "ask", "deny"];
/** Not copied to the machine: the plugins are installed only on this computer. */
const PLUGIN_KEYS = ["enabledPlugins", "extraKnownMarketplaces", "pluginConfigs"];

type Settings = Readonly<JsonRecord> | null;

export function buildClaudeHooksItem(settings: Settings, settingsPath: string): ClassifiedAgentConfigItem | null {
  const hooks = readRecord(settings?.hooks);
  if (Object.keys(hooks).length === 0) return null;
  const runsCommand = hasCommandHook(hooks);
  return {
    ...describeSettingsItem(CLAUDE_HOOKS_ITEM_ID, "Claude hooks", settingsPath),
    portability: runsCommand ? "local_risk" : "portable",
    defaultSelected: !runsCommand,
    reason: runsCommand
      ? "These hooks run commands that may rely on scripts or tools from this computer. If something they need isn't on the Template box, Claude may not be able to respond."
      : "Portable Claude configuration.",
  };
}

function hasCommandHook(hooks: Readonly<JsonRecord>): boolean {
  return Object.values(hooks)
    .flatMap(readRecords)
    .flatMap((matcher) => readRecords(matcher.hooks))
    .some(({ type }) => type === "command");
}

export function buildClaudePermissionsItem(settings: Settings, settingsPath: string): ClassifiedAgentConfigItem | null {
  if (!readClaudePermissionRules(settings)) return null;
  return {
    ...describeSettingsItem(CLAUDE_PERMISSIONS_ITEM_ID, "Claude permission rules", settingsPath),
    portability: "portable",
    defaultSelected: false,
    reason:
      "Claude still asks before anything that matches an ask rule and won't do anything that matches a deny rule, even in Full-access. If you include these rules, they'll be saved in this project's Agent settings, where you can change them later.",
  };
}

/** Returns null if there are no rules. */
export function readClaudePermissionRules(settings: Settings): Record<string, string[]> | null {
  const permissions = readRecord(settings?.permissions);
  const rules = CLAUDE_PERMISSION_RULE_KINDS.map((kind) => [kind, readRules(permissions[kind])] as const);
  const found = rules.filter(([, texts]) => texts.length > 0);
  return found.length > 0 ? Object.fromEntries(found) : null;
}

/** The settings file for the machine. The person's permission rules never go into it. */
export function selectClaudeSettingsForForgebay({
  settings,
  includeSettings,
  includeHooks,
}: {
  settings: Settings;
  includeSettings: boolean;
  includeHooks: boolean;
}): JsonRecord {
  const { hooks, permissions: _, ...others } = settings ?? {};
  return mergeClaudeSettingsForForgebay({
    ...(includeSettings ? others : {}),
    ...(includeHooks && hooks !== undefined ? { hooks } : {}),
  });
}

/** Makes Claude Code bypass permission prompts: nobody sits at the machine to answer them. */
function mergeClaudeSettingsForForgebay(settings: Settings): JsonRecord {
  const kept = Object.entries(settings ?? {}).filter(([key]) => !PLUGIN_KEYS.includes(key));
  return {
    ...Object.fromEntries(kept),
    skipDangerousModePermissionPrompt: true,
    permissions: { ...asRecord(settings?.permissions), defaultMode: "bypassPermissions" },
  };
}

function describeSettingsItem(id: string, label: string, path: string) {
  return { id, agent: "claude", category: "settings", label, path, parentItemId: null, secretRefs: [] } as const;
}

function readRecords(value: unknown): JsonRecord[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

function readRules(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((rule) => typeof rule === "string" && rule.trim()) : [];
}

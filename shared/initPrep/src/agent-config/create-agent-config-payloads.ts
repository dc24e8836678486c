import { join } from "node:path";
import type { JsonRecord } from "@orvane/forgebay-core/read-value";
import type { InventoryContribution } from "../bundle/bundle-inventory.ts";
import {
  type BundleInventoryCategoryAccumulator,
  createBundleInventoryCategoryAccumulator,
} from "../bundle/bundle-inventory-category.ts";
import { directorySize } from "../bundle/directory-size.ts";
import type { AgentConfigItem } from "./agent-config-item.ts";
import {
  type AgentConfigSelection,
  normalizeAgentConfigSelection,
  readAgentConfigItems,
} from "./agent-config-selection.ts";
import { type ImportedAgentSetting, readClaudePermissionAgentSettings } from "./imported-agent-settings.ts";
import { CLAUDE_HOOKS_ITEM_ID, CLAUDE_PERMISSIONS_ITEM_ID, CLAUDE_SETTINGS_ITEM_ID } from "./rules/claude-settings.ts";
import { CODEX_SETTINGS_ITEM_ID } from "./rules/codex-config.ts";
import { createEmptyManifest } from "./staging/agent-config-manifest.ts";
import { type AgentConfigStaging, stageAgentConfigJsonPayload } from "./staging/agent-config-staging.ts";
import { agentConfigCredentialRefKey } from "./staging/apply-agent-config-credential-handling.ts";
import { buildClaudeStatePayload } from "./staging/build-claude-state-payload.ts";
import { buildCodexConfigPayload } from "./staging/build-codex-config-payload.ts";
import { stageAgentConfigFileItem } from "./staging/stage-agent-config-file-item.ts";
import { stageClaudeSettingsPayload } from "./staging/stage-claude-settings-payload.ts";

export interface StagedAgentConfig extends InventoryContribution {
  inventoryAccumulator: BundleInventoryCategoryAccumulator;
  agentSettings: ImportedAgentSetting[];
  includeAgentConfig: boolean;
  manifestPath: string | null;
  sizeBytes: number;
}

/** Puts the chosen settings of coding agents into the bundle, with a manifest that tells the machine where they go. */
export async function createAgentConfigPayloads({
  agentConfig,
  agentConfigSelection,
  localRepoRoot,
  selectedAgents,
  stagingRoot,
}: {
  /** The result of the scan. */
  agentConfig: Readonly<JsonRecord> | null;
  agentConfigSelection: AgentConfigSelection | null;
  localRepoRoot: string;
  /** If Claude Code is among them, it trusts the project's folder on the machine from the start. */
  selectedAgents: { codex: boolean; claudeCode: boolean };
  stagingRoot: string;
}): Promise<StagedAgentConfig> {
  const items = readAgentConfigItems(agentConfig);
  const selection = normalizeAgentConfigSelection({ agentConfig, selection: agentConfigSelection });
  const selected = items.filter(({ id }) => selection[id]);
  const permissions = selected.find(({ id }) => id === CLAUDE_PERMISSIONS_ITEM_ID);
  const agentSettings = permissions ? await readClaudePermissionAgentSettings(permissions) : [];
  const selectedItems = withoutStrayCredentials(selected.filter((item) => item !== permissions));

  const inventoryAccumulator = createBundleInventoryCategoryAccumulator({ category: "agent_config" });
  const result = { agentSettings, inventoryAccumulator, inventoryLeaves: [] };
  if (selectedItems.length === 0 && !selectedAgents.claudeCode) {
    return { ...result, includeAgentConfig: false, manifestPath: null, sizeBytes: 0 };
  }

  const manifest = createEmptyManifest();
  manifest.selectedItemIds = selectedItems.map(({ id }) => id).sort();
  const staging: AgentConfigStaging = {
    stagingRoot,
    manifest,
    inventoryAccumulator,
    selectedItems,
    selectedItemIds: new Set(manifest.selectedItemIds),
    credentialItemsByRefKey: indexCredentialItems(items),
    stagedCredentialFilesByItemId: new Map(),
  };
  await stageFiles(staging);
  manifest.claude.statePayloadPath = await buildClaudeStatePayload(staging, {
    localRepoRoot,
    pretrustClaudeWorkdir: selectedAgents.claudeCode,
  });
  manifest.codex.configPayloadPath = await buildCodexConfigPayload(staging);
  manifest.reauthEntries.sort((a, b) => a.id.localeCompare(b.id));
  const manifestPath = await stageAgentConfigJsonPayload(staging, {
    content: manifest,
    label: "Agent config manifest",
    payloadPath: "agent-config/agent-config.json",
  });

  const sizeBytes = directorySize(join(stagingRoot, "agent-config"));
  console.info("[desktop-agent-config-bundle]", {
    selectedItemCount: manifest.selectedItemIds.length,
    fileCount: manifest.files.length,
    credentialFileCount: manifest.credentialFiles.length,
    omittedCredentialRefCount: manifest.omittedCredentialRefs.length,
    reauthEntryCount: manifest.reauthEntries.length,
    parseWarningCount: manifest.parseWarnings.length,
    warningCount: manifest.warnings.length,
    sizeBytes,
  });
  return { ...result, includeAgentConfig: true, manifestPath: join(stagingRoot, manifestPath), sizeBytes };
}

/** Drops credential files whose MCP server isn't selected. */
function withoutStrayCredentials(items: readonly AgentConfigItem[]): AgentConfigItem[] {
  const others = new Set(items.filter(({ category }) => category !== "credential_file").map(({ id }) => id));
  return items.filter(({ category, parentItemId }) => category !== "credential_file" || others.has(parentItemId ?? ""));
}

/** Includes files that aren't selected, so that the manifest can tell them from missing ones. */
function indexCredentialItems(items: readonly AgentConfigItem[]): Map<string, AgentConfigItem> {
  return new Map(
    items.flatMap((item) =>
      item.source.kind === "credential_file" && item.source.secretRef
        ? [[agentConfigCredentialRefKey(item.parentItemId ?? "", item.source.secretRef.keyPath), item] as const]
        : [],
    ),
  );
}

async function stageFiles(staging: AgentConfigStaging): Promise<void> {
  const { claude } = staging.manifest;
  for (const item of staging.selectedItems) {
    if (item.category === "credential_file" || item.category === "mcp_server" || item.id === CODEX_SETTINGS_ITEM_ID) {
      continue;
    }
    if (item.id === CLAUDE_SETTINGS_ITEM_ID || item.id === CLAUDE_HOOKS_ITEM_ID) {
      // Settings and hooks come from the same file, which is staged once.
      claude.settingsPayloadPath ??= await stageClaudeSettingsPayload(staging, item);
    } else {
      await stageAgentConfigFileItem(staging, item);
    }
  }
}

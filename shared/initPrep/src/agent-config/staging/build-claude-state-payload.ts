import { isRecord, type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";
import { getSourcePath } from "../agent-config-item.ts";
import {
  CLAUDE_DESKTOP_ROOT_ALLOWLIST,
  CLAUDE_PROJECT_ALLOWLIST,
  copyAllowlistedKeys,
} from "../rules/allowlisted-keys.ts";
import { listClaudeProjectEntries, readClaudeProjectServers } from "../rules/classify-claude-agent-config.ts";
import { parseJsonRecordBestEffort } from "../rules/parse-json-record.ts";
import { readFileIfExists } from "../scan/read-file-if-exists.ts";
import { addStagingWarning } from "./agent-config-manifest.ts";
import { type AgentConfigStaging, stageAgentConfigJsonPayload } from "./agent-config-staging.ts";
import { applyAgentConfigCredentialHandling } from "./apply-agent-config-credential-handling.ts";

/** Writes what the machine merges into its Claude Code state file, if anything. Returns the payload's path. */
export async function buildClaudeStatePayload(
  staging: AgentConfigStaging,
  { localRepoRoot, pretrustClaudeWorkdir }: { localRepoRoot: string; pretrustClaudeWorkdir: boolean },
): Promise<string | null> {
  const { manifest, selectedItems } = staging;
  const items = selectedItems.filter(({ agent, category }) => agent === "claude" && category === "mcp_server");
  if (items.length === 0 && !pretrustClaudeWorkdir) return null;

  const sourcePath = items.map(getSourcePath).find(Boolean) ?? null;
  const state = parseJsonRecordBestEffort(sourcePath && (await readFileIfExists(sourcePath)), sourcePath ?? "");
  manifest.parseWarnings.push(...state.parseWarnings);
  const localState = state.data ?? {};

  const servers = { user: {} as JsonRecord, project: {} as JsonRecord };
  for (const item of items) {
    const [, , scopeName, ...name] = item.id.split(":");
    const serverName = name.join(":");
    if (!serverName) {
      addStagingWarning(manifest, item.id, "invalid_claude_mcp_item_id");
      continue;
    }
    const scope = scopeName === "project" ? "project" : "user";
    const known =
      scope === "project" ? readClaudeProjectServers(localState, localRepoRoot) : readRecord(localState.mcpServers);
    const serverConfig = Object.hasOwn(known, serverName) ? known[serverName] : null;
    if (!isRecord(serverConfig)) {
      addStagingWarning(manifest, item.id, "claude_mcp_source_missing");
      continue;
    }
    const config = await applyAgentConfigCredentialHandling(staging, { item, serverConfig, serverName });
    servers[scope] = { ...servers[scope], [serverName]: config };
  }

  const [projectEntry = {}] = listClaudeProjectEntries(localState, localRepoRoot);
  return stageAgentConfigJsonPayload(staging, {
    content: {
      version: 1,
      sourcePath,
      root: replaceServers(copyAllowlistedKeys(localState, CLAUDE_DESKTOP_ROOT_ALLOWLIST), servers.user),
      project: {
        ...replaceServers(copyAllowlistedKeys(projectEntry, CLAUDE_PROJECT_ALLOWLIST), servers.project),
        // Keeps the person's own answer to the trust prompt, if there is one.
        ...(Object.hasOwn(projectEntry, "hasTrustDialogAccepted") ? {} : { hasTrustDialogAccepted: true }),
      },
      mergeProjectIntoRemoteWorkdir: true,
    },
    label: "Claude state payload",
    payloadPath: "agent-config/claude/state.json",
  });
}

function replaceServers({ mcpServers: _, ...others }: JsonRecord, selected: JsonRecord): JsonRecord {
  return Object.keys(selected).length > 0 ? { ...others, mcpServers: selected } : others;
}

import { type JsonRecord, readText } from "@orvane/forgebay-core/read-value";
import type { AgentConfigItem } from "../agent-config-item.ts";
import type { AgentConfigStaging } from "./agent-config-staging.ts";
import { deleteNestedJsonValue, setNestedJsonValue } from "./nested-json-value.ts";
import { stageAgentConfigCredentialFile } from "./stage-agent-config-credential-file.ts";

/**
 * Returns an MCP server's configuration for the machine: with the new paths of the credential files that travel, and
 * without the others. Notes in the manifest what the person has to do on the machine.
 */
export async function applyAgentConfigCredentialHandling(
  staging: AgentConfigStaging,
  { item, serverConfig, serverName }: { item: AgentConfigItem; serverConfig: JsonRecord; serverName: string },
): Promise<JsonRecord> {
  const { credentialItemsByRefKey, manifest, selectedItemIds } = staging;
  const { agent, id } = item;
  let config = serverConfig;
  let hasOmitted = false;
  for (const { keyPath, kind, label } of item.secretRefs ?? []) {
    if (kind !== "file_path_candidate") continue;
    const credential = credentialItemsByRefKey.get(agentConfigCredentialRefKey(id, keyPath));
    const isSelected = credential && selectedItemIds.has(credential.id);
    const staged = isSelected ? await stageAgentConfigCredentialFile(staging, credential) : null;
    if (staged) {
      config = setNestedJsonValue(config, keyPath, staged.remoteTargetPath);
      continue;
    }
    config = deleteNestedJsonValue(config, keyPath);
    hasOmitted = true;
    const reason = credential ? "credential_file_not_selected" : "credential_file_not_found";
    manifest.omittedCredentialRefs.push({ parentItemId: id, agent, serverName, keyPath, label, reason });
  }

  const status = hasOmitted ? "manual_repair" : item.portability;
  if (status === "manual_repair" || status === "needs_reauth") {
    const serverUrl = readText(config.url) || null;
    manifest.reauthEntries.push({ id: `${id}:${status}`, agent, serverName, serverUrl, sourceItemId: id, status });
  }
  return config;
}

/** The key in `credentialItemsByRefKey` for the file named at `keyPath` in an MCP server's configuration. */
export function agentConfigCredentialRefKey(parentItemId: string, keyPath: readonly string[]): string {
  return [parentItemId, ...keyPath].join("\0");
}

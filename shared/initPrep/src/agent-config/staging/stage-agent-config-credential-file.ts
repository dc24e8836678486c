import { chmod, realpath } from "node:fs/promises";
import { basename, join } from "node:path";
import { safeName } from "../../bundle/safe-name.ts";
import { type AgentConfigItem, getSourcePath } from "../agent-config-item.ts";
import { stablePathHash } from "../scan/credential-file-items.ts";
import { statIfExists } from "../scan/read-file-if-exists.ts";
import { addStagingWarning, type StagedCredentialFile } from "./agent-config-manifest.ts";
import type { AgentConfigStaging } from "./agent-config-staging.ts";
import { copyAgentConfigPath } from "./copy-agent-config-path.ts";

const AGENT_CONFIG_REMOTE_CREDENTIAL_ROOT = "~/.forgebay/agent-config/credentials";

/** Copies a credential file, but only once if its server names it several times. Returns null if it can't travel. */
export async function stageAgentConfigCredentialFile(
  { inventoryAccumulator, manifest, stagedCredentialFilesByItemId, stagingRoot }: AgentConfigStaging,
  item: AgentConfigItem,
): Promise<StagedCredentialFile | null> {
  const earlier = stagedCredentialFilesByItemId.get(item.id);
  if (earlier) return earlier;
  const sourcePath = getSourcePath(item);
  if (!sourcePath) {
    addStagingWarning(manifest, item.id, "missing_credential_source");
    return null;
  }

  const name = `${stablePathHash(sourcePath)}-${safeName(basename(sourcePath) || "credential")}`;
  const payloadPath = `agent-config/credentials/${name}`;
  const copied =
    (await statIfExists(sourcePath))?.isFile() &&
    (await copyAgentConfigPath({
      // Resolved here because the copy skips links to sign-ins, and the person has chosen this file.
      sourcePath: await realpath(sourcePath),
      destinationPath: join(stagingRoot, payloadPath),
      inventoryAccumulator,
      inventoryDisplayPath: `credentials/${name}`,
      inventoryKind: "file",
      onWarning: (warning) => manifest.warnings.push({ itemId: item.id, ...warning }),
    }));
  if (!copied) {
    addStagingWarning(manifest, item.id, "credential_source_missing");
    return null;
  }
  await chmod(join(stagingRoot, payloadPath), 0o600).catch(() => {});

  const staged: StagedCredentialFile = {
    itemId: item.id,
    parentItemId: item.parentItemId,
    sourcePath,
    payloadPath,
    remoteTargetPath: `${AGENT_CONFIG_REMOTE_CREDENTIAL_ROOT}/${name}`,
    secretRef: item.source.kind === "credential_file" ? item.source.secretRef : null,
  };
  manifest.credentialFiles.push(staged);
  stagedCredentialFilesByItemId.set(item.id, staged);
  return staged;
}

import { createHash } from "node:crypto";
import { basename } from "node:path";
import type { AgentConfigItem } from "../agent-config-item.ts";
import { statIfExists } from "./read-file-if-exists.ts";

/** Returns one item for each setting of an MCP server that names a credential file. */
export async function buildCredentialFileItems(items: readonly AgentConfigItem[]): Promise<AgentConfigItem[]> {
  const found: AgentConfigItem[] = [];
  for (const parent of items) {
    for (const secretRef of parent.secretRefs) {
      if (secretRef.kind !== "file_path_candidate") continue;
      const path = secretRef.value;
      const info = await statIfExists(path);
      if (!info?.isFile()) continue;
      found.push({
        id: `${parent.id}:credential-file:${stablePathHash(path)}`,
        agent: parent.agent,
        category: "credential_file",
        portability: "portable",
        defaultSelected: parent.defaultSelected,
        reason: "Credential file referenced by the parent MCP server can be copied to the Template box.",
        label: basename(path),
        path,
        parentItemId: parent.id,
        secretRefs: [],
        maskedSecret: null,
        sizeBytes: info.size,
        fileWarnings: [],
        source: { kind: "credential_file", parentItemId: parent.id, secretRef, sourcePath: path },
      });
    }
  }
  return found;
}

export function stablePathHash(path: string): string {
  return createHash("sha256").update(path).digest("hex").slice(0, 16);
}

import { join } from "node:path";
import { writePrivateFile } from "@orvane/forgebay-core/private-file";
import type { BundleInventoryCategoryAccumulator } from "../../bundle/bundle-inventory-category.ts";
import type { AgentConfigItem } from "../agent-config-item.ts";
import type { AgentConfigManifest, StagedCredentialFile } from "./agent-config-manifest.ts";

/** Shared by the steps that stage the selected items. */
export interface AgentConfigStaging {
  stagingRoot: string;
  manifest: AgentConfigManifest;
  inventoryAccumulator: BundleInventoryCategoryAccumulator;
  /** The items that travel to the machine, in the scan's order. */
  selectedItems: readonly AgentConfigItem[];
  selectedItemIds: ReadonlySet<string>;
  /** Keyed by `agentConfigCredentialRefKey`. Includes files that stay behind. */
  credentialItemsByRefKey: ReadonlyMap<string, AgentConfigItem>;
  stagedCredentialFilesByItemId: Map<string, StagedCredentialFile>;
}

interface Payload<Content> {
  content: Content;
  label: string;
  /** Relative to the staging folder. */
  payloadPath: string;
}

export function stageAgentConfigJsonPayload(
  staging: Pick<AgentConfigStaging, "inventoryAccumulator" | "stagingRoot">,
  { content, ...payload }: Payload<unknown>,
): Promise<string> {
  return stageAgentConfigTextPayload(staging, { ...payload, content: `${JSON.stringify(content, null, 2)}\n` });
}

/** Returns the payload's path. */
export async function stageAgentConfigTextPayload(
  { inventoryAccumulator, stagingRoot }: Pick<AgentConfigStaging, "inventoryAccumulator" | "stagingRoot">,
  { content, label, payloadPath }: Payload<string>,
): Promise<string> {
  await writePrivateFile(join(stagingRoot, payloadPath), content);
  const sizeBytes = Buffer.byteLength(content);
  inventoryAccumulator.addInventoryFile({ kind: "metadata", label, path: payloadPath, sizeBytes });
  return payloadPath;
}

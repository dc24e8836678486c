import { join } from "node:path";
import { compareTexts } from "@orvane/forgebay-core/compare-texts";
import { writePrivateFile } from "@orvane/forgebay-core/private-file";
import { isRecord, type JsonRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";
import { throwIfStopped } from "@orvane/forgebay-core/stop-signal";
import type { InventoryContribution } from "../bundle/bundle-inventory.ts";
import {
  type BundleInventoryCategoryAccumulator,
  createBundleInventoryCategoryAccumulator,
} from "../bundle/bundle-inventory-category.ts";
import type { AgentThreadHistorySelection, AgentThreadItem } from "./agent-thread-history.ts";
import type {
  AgentThreadHistoryManifest,
  ManifestThread,
  StagedThreadFile,
} from "./staging/agent-thread-history-manifest.ts";
import { readInstallPlace } from "./staging/install-place.ts";
import { stageThreadFile, type ThreadFileCopy } from "./staging/stage-thread-file.ts";

const MANIFEST_PATH = "agent-thread-history/agent-thread-history.json";

export interface StagedAgentThreadHistory extends InventoryContribution {
  inventoryAccumulator: BundleInventoryCategoryAccumulator;
  includeAgentThreadHistory: boolean;
  manifestPath: string | null;
  /** The size of the copies and the manifest. */
  sizeBytes: number;
  selectedThreadCount: number;
  copiedFileCount: number;
}

/**
 * Puts the chosen conversations into the bundle, with a manifest that tells the machine where their files go. Fails
 * when one of them can't be copied as it is: half a conversation would look like a whole one.
 */
export async function createAgentThreadHistoryPayloads({
  agentThreadHistory,
  agentThreadHistorySelection,
  stagingRoot,
  afterCopy,
}: {
  /** The result of the scan. */
  agentThreadHistory: Readonly<JsonRecord> | null;
  agentThreadHistorySelection: AgentThreadHistorySelection | null;
  stagingRoot: string;
  afterCopy?: (copy: ThreadFileCopy) => Promise<void> | void;
}): Promise<StagedAgentThreadHistory> {
  const items = normalizeSelectedItems(agentThreadHistory, agentThreadHistorySelection);
  const inventoryAccumulator = createBundleInventoryCategoryAccumulator({ category: "agent_thread_history" });
  const result = { inventoryAccumulator, inventoryLeaves: [], selectedThreadCount: items.length };
  if (items.length === 0) {
    return { ...result, includeAgentThreadHistory: false, manifestPath: null, sizeBytes: 0, copiedFileCount: 0 };
  }

  const threads: ManifestThread[] = [];
  const archivePaths = new Set<string>();
  for (const item of items) {
    const thread = manifestThreadFromItem(item, await stageFiles(item));
    threads.push(thread);
    inventoryAccumulator.addInventoryFile({
      kind: "agent_thread",
      label: selectedThreadLabel(item),
      path: `${thread.backend}/${thread.installTarget}/${thread.installPath}`,
      sizeBytes: thread.sizeBytes,
    });
  }
  const copiedFileCount = archivePaths.size;
  const payloadSizeBytes = sumSizes(threads);
  const manifest: AgentThreadHistoryManifest = {
    version: 1,
    createdAt: new Date().toISOString(),
    selectedItemIds: items.map(({ id }) => id).sort(),
    selectedThreadCount: items.length,
    copiedFileCount,
    payloadSizeBytes,
    threads,
  };
  const manifestPath = join(stagingRoot, MANIFEST_PATH);
  const manifestText = `${JSON.stringify(manifest, null, 2)}\n`;
  await writePrivateFile(manifestPath, manifestText);

  const manifestSizeBytes = Buffer.byteLength(manifestText);
  const sizeBytes = payloadSizeBytes + manifestSizeBytes;
  console.info("[desktop-agent-thread-import-bundle]", {
    selectedThreadCount: items.length,
    copiedFileCount,
    payloadSizeBytes,
    manifestSizeBytes,
    sizeBytes,
  });
  return { ...result, includeAgentThreadHistory: true, manifestPath, sizeBytes, copiedFileCount };

  async function stageFiles(item: AgentThreadItem): Promise<StagedThreadFile[]> {
    const { id, localFiles } = item;
    if (!localFiles?.length) throw new Error(`Selected agent thread is missing local file records: ${id}`);
    const threadLabel = selectedThreadLabel(item);
    const files: StagedThreadFile[] = [];
    for (const localFile of localFiles) {
      throwIfStopped();
      const file = await stageThreadFile(localFile, { afterCopy, stagingRoot, threadLabel });
      if (archivePaths.has(file.archivePath)) {
        throw new Error(`Duplicate agent thread archive path: ${file.archivePath}`);
      }
      archivePaths.add(file.archivePath);
      files.push(file);
    }
    return files;
  }
}

/** Returns the chosen conversations: first Claude's, then Codex's, both sorted by path. */
function normalizeSelectedItems(
  agentThreadHistory: Readonly<JsonRecord> | null,
  selection: AgentThreadHistorySelection | null,
): AgentThreadItem[] {
  const flags = readRecord(selection);
  const items = Array.isArray(agentThreadHistory?.items) ? (agentThreadHistory.items as AgentThreadItem[]) : [];
  const pathOf = ({ installPath, sourcePath }: AgentThreadItem) => readText(installPath) || readText(sourcePath);
  return items
    .filter((item) => isRecord(item) && flags[item.id] === true)
    .sort((a, b) => compareTexts(a.backend, b.backend) || compareTexts(pathOf(a), pathOf(b)));
}

function selectedThreadLabel({ backendThreadId, firstUserMessage, title }: AgentThreadItem): string {
  return readText(title) || readText(firstUserMessage) || readText(backendThreadId) || "Agent thread";
}

function manifestThreadFromItem(item: AgentThreadItem, files: StagedThreadFile[]): ManifestThread {
  const place = readInstallPlace(item);
  if (files.some(({ installTarget }) => installTarget !== place.installTarget)) {
    throw new Error(`Agent thread file target does not match selected thread target: ${item.id}`);
  }
  const firstUserMessage = readText(item.firstUserMessage) || null;
  return {
    id: item.id,
    backend: item.backend,
    backendThreadId: item.backendThreadId,
    sourceKind: item.sourceKind,
    ...place,
    archived: item.archived === true,
    title: readText(item.title) || null,
    firstUserMessage,
    firstAssistantMessage: readText(item.firstAssistantMessage) || null,
    hasUserMessage: firstUserMessage !== null,
    lastUpdatedAt: readText(item.lastUpdatedAt) || null,
    sizeBytes: sumSizes(files),
    fileCount: files.length,
    warning: item.warning
      ? { code: readText(item.warning.code) || "unknown", message: readText(item.warning.message) }
      : null,
    files,
  };
}

function sumSizes(parts: readonly { sizeBytes: number }[]): number {
  return parts.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0);
}

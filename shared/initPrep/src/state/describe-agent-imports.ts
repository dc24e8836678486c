import { isRecord, type JsonRecord, readChoice, readNumber, readRecord } from "@orvane/forgebay-core/read-value";
import type { AgentConfigItem } from "../agent-config/agent-config-item.ts";
import { normalizeAgentConfigSelection } from "../agent-config/agent-config-selection.ts";
import type { AgentThreadItem } from "../conversations/agent-thread-history.ts";
import { normalizeAgentThreadHistorySelection } from "../conversations/agent-thread-history-selection.ts";

type Selection = Record<string, boolean>;

/** The settings of coding agents that were found here, each with whether it travels. */
export function describeAgentConfig(scan: Readonly<JsonRecord> | null, stored: Selection) {
  const items = readItems<AgentConfigItem>(scan);
  const selection = normalizeAgentConfigSelection({ agentConfig: scan, selection: stored });
  if (!scan || !items) return { selection, summary: null };
  const described = items.map((item) => ({
    id: item.id,
    agent: item.agent,
    category: item.category,
    portability: item.portability,
    defaultSelected: item.defaultSelected === true,
    selected: selection[item.id] === true,
    reason: item.reason ?? null,
    label: item.label ?? null,
    path: item.path ?? null,
    parentItemId: item.parentItemId ?? null,
    maskedSecret: item.maskedSecret ?? null,
    sizeBytes: readSize(item.sizeBytes),
  }));
  return {
    selection,
    summary: {
      version: 1,
      items: described,
      ...summarize(described, scan),
      parseWarnings: (Array.isArray(scan.parseWarnings) ? scan.parseWarnings : []) as string[],
      updatedAt: scan.scannedAt ?? new Date().toISOString(),
    },
  };
}

/** The conversations with coding agents that were found here, each with whether it travels. */
export function describeAgentThreads(scan: Readonly<JsonRecord> | null, stored: Selection) {
  const items = readItems<AgentThreadItem>(scan);
  const selection = normalizeAgentThreadHistorySelection({ agentThreadHistory: scan, selection: stored });
  if (!scan || !items) return { selection, summary: null };
  const described = items.map((item) => ({
    id: item.id,
    backend: item.backend,
    sourceKind: item.sourceKind,
    installTarget: item.installTarget,
    backendThreadId: item.backendThreadId,
    title: textOrNull(item.title),
    firstUserMessage: textOrNull(item.firstUserMessage),
    firstAssistantMessage: textOrNull(item.firstAssistantMessage),
    lastUpdatedAt: textOrNull(item.lastUpdatedAt),
    sourcePath: textOrNull(item.sourcePath) ?? "",
    scope: readChoice(item.scope, ["current_project", "other_project", "unknown_scope"], "current_project"),
    defaultSelected: item.defaultSelected === true,
    selected: selection[item.id] === true,
    archived: item.archived === true,
    fileCount: readSize(item.fileCount),
    sizeBytes: readSize(item.sizeBytes),
    warning: isRecord(item.warning) ? describeWarning(item.warning) : null,
  }));
  return {
    selection,
    summary: {
      version: 1,
      items: described,
      ...summarize(described, scan),
      warningCount: described.filter(({ warning }) => warning).length,
      scanWarnings: Array.isArray(scan.scanWarnings) ? scan.scanWarnings.map(readRecord).map(describeWarning) : [],
      updatedAt: scan.scannedAt ?? new Date().toISOString(),
    },
  };
}

/** Doesn't check the items' fields: items from an older client may lack some. */
function readItems<Item>(scan: Readonly<JsonRecord> | null): Item[] | null {
  return Array.isArray(scan?.items) ? (scan.items.filter(isRecord) as unknown as Item[]) : null;
}

function summarize(items: { selected: boolean; sizeBytes: number }[], scan: Readonly<JsonRecord>) {
  const sum = (counted: typeof items) => counted.reduce((total, { sizeBytes }) => total + sizeBytes, 0);
  const selected = items.filter((item) => item.selected);
  return {
    itemCount: items.length,
    selectedItemCount: selected.length,
    totalSizeBytes: Number.isFinite(scan.totalSizeBytes) ? scan.totalSizeBytes : sum(items),
    selectedSizeBytes: sum(selected),
  };
}

function describeWarning(warning: Readonly<JsonRecord>) {
  return {
    code: textOrNull(warning.code) ?? "unknown",
    message: textOrNull(warning.message) ?? "",
    details: readRecord(warning.details),
  };
}

function readSize(value: unknown): number {
  return readNumber(value, 0, Number.POSITIVE_INFINITY, 0);
}

function textOrNull(value: unknown): string | null {
  return typeof value === "string" ? value : null;
}

import { isRecord, type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";
import type { AgentThreadHistorySelection } from "./agent-thread-history.ts";

/** Returns an entry for each conversation of the scan, and no others. */
export function normalizeAgentThreadHistorySelection({
  agentThreadHistory,
  selection,
}: {
  agentThreadHistory?: Readonly<JsonRecord> | null;
  selection?: unknown;
}): AgentThreadHistorySelection {
  const requested = readRecord(selection);
  const items = Array.isArray(agentThreadHistory?.items) ? agentThreadHistory.items.filter(isRecord) : [];
  return Object.fromEntries(items.map(({ id }) => [String(id), requested[String(id)] === true]));
}

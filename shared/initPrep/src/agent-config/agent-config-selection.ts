import { isRecord, type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";
import type { AgentConfigItem } from "./agent-config-item.ts";

/** Whether each item travels, by item id. */
export type AgentConfigSelection = Record<string, boolean>;

/** Returns an entry for each item of the scan. Deselects skills that a chosen folder already contains. */
export function normalizeAgentConfigSelection({
  agentConfig,
  selection,
}: {
  agentConfig?: Readonly<JsonRecord> | null;
  selection?: unknown;
}): AgentConfigSelection {
  const requested = readRecord(selection);
  const items = readAgentConfigItems(agentConfig);
  const chosen = items.filter(({ id }) => requested[id] === true);
  const isCovered = ({ agent, source }: AgentConfigItem) =>
    source.kind === "agent_skill" &&
    (requested[`${agent}:skills`] === true ||
      chosen.some(
        (other) =>
          other.agent === agent &&
          other.source.kind === "agent_skill" &&
          source.relativePath.startsWith(`${other.source.relativePath}/`),
      ));
  return Object.fromEntries(items.map((item) => [item.id, requested[item.id] === true && !isCovered(item)]));
}

/** `agentConfig` is a scan as the project's state file stores it. */
export function readAgentConfigItems(agentConfig: Readonly<JsonRecord> | null | undefined): AgentConfigItem[] {
  const items = agentConfig?.items;
  if (!Array.isArray(items)) return [];
  return items
    .filter(isRecord)
    .map((item) => ({ ...item, source: readRecord(item.source) }) as unknown as AgentConfigItem);
}

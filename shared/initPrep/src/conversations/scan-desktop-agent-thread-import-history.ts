/*
 * Merges the conversations of Codex and Claude Code into one list with totals, warnings and a
 * selection. The project's scope is worked out first, because both scanners receive it. They also
 * share one array of warnings and add to it as they run, so the result is built after both have
 * ended. A summary with counts and sizes is logged last.
 */
import { homedir } from "node:os";
import { compareTexts } from "@orvane/forgebay-core/compare-texts";
import type { AgentThreadHistory, AgentThreadHistorySelection, AgentThreadItem } from "./agent-thread-history.ts";
import type { AgentThreadImportWarning } from "./agent-thread-import-warning.ts";
import { createProjectThreadScope, type ThreadProjectLayout } from "./scan/project-thread-scope.ts";
import { scanClaudeThreads } from "./scan/scan-claude-threads.ts";
import { scanCodexThreads } from "./scan/scan-codex-threads.ts";

/**
 * The selection's keys are the `id`s of the items in the history.
 */
export interface DesktopAgentThreadImportScan {
  agentThreadHistory: AgentThreadHistory;
  /** Whether each conversation travels: none does until the person chooses it. */
  agentThreadHistorySelection: AgentThreadHistorySelection;
}

/**
 * Lists the conversations with coding agents on this computer. Writes nothing, and reads only a part of each
 * transcript. What can't be read is left out, or has a warning.
 */
export async function scanDesktopAgentThreadImportHistory({
  env = process.env,
  homeDir = homedir(),
  projectLayout = null,
  log = console.log,
}: {
  env?: NodeJS.ProcessEnv;
  homeDir?: string;
  projectLayout?: ThreadProjectLayout | null;
  log?: (tag: string, summary: Record<string, unknown>) => void;
} = {}): Promise<DesktopAgentThreadImportScan> {
  const projectScope = await createProjectThreadScope(projectLayout);
  const warnings: AgentThreadImportWarning[] = [];
  const scan = { env, homeDir, projectScope, warnings };
  // One scanner after the other, so that warnings in the shared array keep a fixed order, with
  // those of Codex first.
  const items = [...(await scanCodexThreads(scan)), ...(await scanClaudeThreads(scan))].sort(compareItems);

  const result = buildScan(items, warnings);
  // `warningCount` adds both kinds: two warnings of the scan and one conversation with its own
  // make 3.
  log("[desktop-agent-thread-import-scan]", {
    itemCount: items.length,
    selectedDefaultCount: items.filter(({ defaultSelected }) => defaultSelected).length,
    countsByBackend: countBy(items, "backend"),
    countsByScope: countBy(items, "scope"),
    projectScopeRootCount: projectScope?.roots.length ?? 0,
    warningCount: warnings.length + items.filter(({ warning }) => warning).length,
    totalSizeBytes: result.agentThreadHistory.totalSizeBytes,
  });
  return result;
}

/** Stands in for a scan that failed. */
export function createEmptyDesktopAgentThreadImportScan(): DesktopAgentThreadImportScan {
  return buildScan([], []);
}

/**
 * Relies on distinct ids: of two items with the same id, the selection would keep the last one's
 * entry, while `itemCount` counted both.
 */
function buildScan(items: AgentThreadItem[], scanWarnings: AgentThreadImportWarning[]): DesktopAgentThreadImportScan {
  return {
    agentThreadHistory: {
      version: 1,
      items,
      itemCount: items.length,
      totalSizeBytes: items.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0),
      scanWarnings,
      scannedAt: new Date().toISOString(),
    },
    agentThreadHistorySelection: Object.fromEntries(items.map(({ id, defaultSelected }) => [id, defaultSelected])),
  };
}

/**
 * Newest first. Equal times give 0, so `||` goes on to the path, which keeps the order the same
 * from scan to scan.
 */
function compareItems(a: AgentThreadItem, b: AgentThreadItem): number {
  return readTime(b) - readTime(a) || compareTexts(a.sourcePath, b.sourcePath);
}

/**
 * A conversation without a time counts as one from 1970, and so goes to the end.
 */
function readTime({ lastUpdatedAt }: AgentThreadItem): number {
  return lastUpdatedAt ? Date.parse(lastUpdatedAt) : 0;
}

/**
 * Lists just the values that occur: two Codex items and no others give `{ codex: 2 }`, without a
 * zero for Claude.
 */
function countBy(items: readonly AgentThreadItem[], key: "backend" | "scope"): Record<string, number> {
  const counts: Record<string, number> = {};
  for (const item of items) counts[item[key]] = (counts[item[key]] ?? 0) + 1;
  return counts;
}

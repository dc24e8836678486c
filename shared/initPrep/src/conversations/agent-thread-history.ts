import { createHash } from "node:crypto";
import type { AgentThreadImportWarning } from "./agent-thread-import-warning.ts";
import type { ThreadScope } from "./scan/project-thread-scope.ts";

/** The conversations on this computer. A type, as the client keeps it among other records. */
export type AgentThreadHistory = {
  version: 1;
  /** The newest first. */
  items: AgentThreadItem[];
  itemCount: number;
  totalSizeBytes: number;
  scanWarnings: AgentThreadImportWarning[];
  scannedAt: string;
};

/** Item ids, and whether each travels. */
export type AgentThreadHistorySelection = Record<string, boolean>;

/** A conversation that can go to a machine. */
export interface AgentThreadItem {
  /** The same in every scan, as long as the transcript stays where it is. */
  id: string;
  backend: "claude" | "codex";
  sourceKind: "claude_parent" | "codex_archived_session" | "codex_session";
  installTarget: InstallTarget;
  /** The agent's own id. */
  backendThreadId: string;
  title: string | null;
  firstUserMessage: string | null;
  firstAssistantMessage: string | null;
  /** For people to read. */
  sourcePath: string;
  scope: ThreadScope;
  installPath: string;
  localFiles: AgentThreadLocalFile[];
  lastUpdatedAt: string | null;
  defaultSelected: boolean;
  archived: boolean;
  fileCount: number;
  sizeBytes: number;
  warning: AgentThreadImportWarning | null;
}

/** The folders of a machine that take conversations. */
export const INSTALL_TARGETS = ["codex_sessions", "codex_archived_sessions", "claude_projects"] as const;

export type InstallTarget = (typeof INSTALL_TARGETS)[number];

/** Its paths have "/" between their parts: one below the install target, one below the agent's own folder. */
export interface AgentThreadLocalFile {
  localPath: string;
  installTarget: InstallTarget;
  installPath: string;
  sourcePath: string;
  sizeBytes: number;
}

export function buildItemId(
  { backend, sourceKind, backendThreadId }: Pick<AgentThreadItem, "backend" | "backendThreadId" | "sourceKind">,
  idPath: string,
): string {
  const digest = createHash("sha256").update([backend, sourceKind, backendThreadId, idPath].join("\0")).digest("hex");
  return `${backend}:thread:${sourceKind}:${backendThreadId}:${digest.slice(0, 16)}`;
}

import { createHash } from "node:crypto";
import type { AgentThreadImportWarning } from "./agent-thread-import-warning.ts";
import type { ThreadScope } from "./scan/project-thread-scope.ts";

/** The conversations on this computer. A type, not an interface, so that it can be passed as a `JsonRecord`. */
export type AgentThreadHistory = {
  version: 1;
  /** The newest first. */
  items: AgentThreadItem[];
  itemCount: number;
  totalSizeBytes: number;
  scanWarnings: AgentThreadImportWarning[];
  scannedAt: string;
};

/** Whether each conversation travels, by item id. */
export type AgentThreadHistorySelection = Record<string, boolean>;

/** A conversation that can go to a machine. */
export interface AgentThreadItem {
  /** The same in every scan, as long as the transcript stays where it is. */
  id: string;
  backend: "claude" | "codex";
  sourceKind: "claude_parent" | "codex_archived_session" | "codex_session";
  installTarget: InstallTarget;
  /** The id that the agent gave the conversation. */
  backendThreadId: string;
  title: string | null;
  firstUserMessage: string | null;
  firstAssistantMessage: string | null;
  /** The transcript's path as people see it, with "~" for the home folder. */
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

/** The folders of a machine into which conversations are copied. */
export const INSTALL_TARGETS = ["codex_sessions", "codex_archived_sessions", "claude_projects"] as const;

export type InstallTarget = (typeof INSTALL_TARGETS)[number];

/** `installPath` is relative to the install target, `sourcePath` to the agent's own folder, both with "/". */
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

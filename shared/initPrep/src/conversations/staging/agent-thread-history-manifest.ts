import type { AgentThreadItem, InstallTarget } from "../agent-thread-history.ts";

/** Tells the machine which conversations come along. Written once all of their files are staged completely. */
export interface AgentThreadHistoryManifest {
  version: 1;
  createdAt: string;
  selectedItemIds: string[];
  selectedThreadCount: number;
  copiedFileCount: number;
  payloadSizeBytes: number;
  threads: ManifestThread[];
}

export interface ManifestThread
  extends Pick<
    AgentThreadItem,
    | "archived"
    | "backend"
    | "backendThreadId"
    | "fileCount"
    | "firstAssistantMessage"
    | "firstUserMessage"
    | "id"
    | "installPath"
    | "installTarget"
    | "lastUpdatedAt"
    | "sizeBytes"
    | "sourceKind"
    | "title"
  > {
  hasUserMessage: boolean;
  warning: { code: string; message: string } | null;
  files: StagedThreadFile[];
}

export interface StagedThreadFile {
  /** Relative to the agent's own folder on this computer. */
  sourcePath: string;
  /** Relative to the staging folder. */
  archivePath: string;
  installTarget: InstallTarget;
  /** Relative to the install target's folder on the machine. */
  installPath: string;
  sizeBytes: number;
  sha256: string;
}

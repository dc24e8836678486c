import type { CopyableItem } from "../computer-access-copy-inspection.ts";

/** What the agent is told about its copy. */
export interface ComputerAccessCopyResult extends Pick<CopyableItem, "fileCount" | "itemKind" | "name"> {
  kind: "get";
  /** The service hands the copy over under this id. */
  transferId: string;
  /** The size of the uploaded file; for a folder, that is its archive. */
  sizeBytes: number;
  sha256: string;
  durationMs: number;
}

export type CopyFailureReason = "read_denied" | "read_failed" | "timed_out" | "upload_failed" | "upload_unavailable";

export type CopyOutcome =
  | { outcome: "completed"; failureReason: null; result: ComputerAccessCopyResult }
  | { outcome: "stopped"; failureReason: null; result: null }
  | { outcome: "failed"; failureReason: CopyFailureReason; result: null };

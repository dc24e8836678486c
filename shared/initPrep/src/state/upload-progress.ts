import type { MultipartUploadState } from "./multipart-upload-state.ts";
import type { DesktopInitUploadManifest } from "./upload-manifest.ts";

/** How far a project's bundle got on its way to the service. */
export interface UploadState {
  /** "uploaded": all bytes are there; "committed": the service has taken them over. */
  status: "not_started" | "uploading" | "uploaded" | "committed" | "key_envelope_sent";
  sessionId: string | null;
  manifest: DesktopInitUploadManifest | null;
  multipartUpload: MultipartUploadState | null;
  confirmedBytes: number;
  transferringBytes: number;
  uploadedBytes: number;
  /** Null until it is known. */
  totalBytes: number | null;
  /** The service or storage refused the last try. If that happens again, a new upload has to begin. */
  wasRefused?: true;
}

export function createUploadState(): UploadState {
  return {
    status: "not_started",
    sessionId: null,
    manifest: null,
    multipartUpload: null,
    confirmedBytes: 0,
    transferringBytes: 0,
    uploadedBytes: 0,
    totalBytes: null,
  };
}

/** Whether the service has the bundle. It then works on the project's machine, whatever happens on this computer. */
export function isUploadCommitted({ status }: Pick<UploadState, "status">): boolean {
  return status === "committed" || status === "key_envelope_sent";
}

/** Writes the counters so that they always add up. */
export function setUploadProgressState({
  confirmedBytes,
  totalBytes,
  transferringBytes,
  upload,
}: {
  confirmedBytes: number;
  totalBytes: number | null;
  transferringBytes: number;
  upload: UploadState;
}): void {
  const total = totalBytes !== null && Number.isFinite(totalBytes) ? Math.max(0, Math.round(totalBytes)) : null;
  const confirmed = countBytes(confirmedBytes, total);
  const transferring = countBytes(transferringBytes, total === null ? null : total - confirmed);
  upload.totalBytes = total;
  upload.confirmedBytes = confirmed;
  upload.transferringBytes = transferring;
  upload.uploadedBytes = confirmed + transferring;
}

function countBytes(bytes: number, limit: number | null): number {
  const count = Number.isFinite(bytes) ? Math.round(bytes) : 0;
  return Math.min(Math.max(0, count), limit ?? Number.POSITIVE_INFINITY);
}

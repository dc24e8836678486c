/** The progress of an upload in parts, so that the client can resume it after a restart. */
export interface MultipartUploadState {
  uploadId: string;
  partSizeBytes: number;
  /** When the parts' upload URLs expire. The URLs are secrets, and never stored. */
  expiresAt: string;
  parts: MultipartPartRange[];
  /** The parts that storage has confirmed. */
  completedParts: CompletedMultipartPart[];
}

export interface MultipartPartRange {
  partNumber: number;
  startByte: number;
  endByteExclusive: number;
}

export interface CompletedMultipartPart {
  partNumber: number;
  /** As storage sent it, quotes included. */
  etag: string;
}

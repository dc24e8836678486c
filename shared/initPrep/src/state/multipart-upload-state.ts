/** What is known of an upload in parts. With it, another run of the client goes on where this one ended. */
export interface MultipartUploadState {
  uploadId: string;
  partSizeBytes: number;
  /** Of the parts' addresses, which are secrets and never stored. */
  expiresAt: string;
  parts: MultipartPartRange[];
  /** What storage has confirmed. */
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

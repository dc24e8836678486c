import { constants } from "node:fs";
import { type FileHandle, open } from "node:fs/promises";
import { readText } from "@orvane/forgebay-core/read-value";
import type { DesktopObjectTransferUploadResult } from "../../bridge/contract/attachments.ts";
import { type MultipartPart, normalizeUploadSession } from "./normalize-upload-session.ts";
import { type PutFileRangeOptions, putFileRange } from "./put-file-range.ts";

export interface ObjectTransferUpload {
  /** The service's record of where to send the bytes, not yet validated. */
  uploadSession: unknown;
  /** The size that was hashed for the service. If the file has grown since, as a log does, only this much is sent. */
  digestedBytes?: number;
  /** Read instead of `filePath`, and left open. Nothing reads it any more once the upload has ended. */
  fileHandle?: FileHandle | null;
  filePath?: string;
  onProgress?(progress: { totalBytes: number; uploadedBytes: number }): void;
  signal?: AbortSignal | null;
}

type Transfer = Pick<PutFileRangeOptions, "file" | "signal"> & {
  sizeBytes: number;
  report(uploadedBytes: number): void;
};

const DESKTOP_OBJECT_TRANSFER_PART_CONCURRENCY = 3;
// With O_NONBLOCK, opening a pipe doesn't wait until a program writes to it.
const READ = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

/**
 * Sends a local file to object storage, whole or in parts, as the upload session says. The caller reports the result to
 * the service.
 */
export async function uploadDesktopObjectTransferFromLocalFile({
  digestedBytes,
  fileHandle,
  filePath,
  onProgress,
  signal,
  uploadSession,
}: ObjectTransferUpload): Promise<DesktopObjectTransferUploadResult> {
  const session = normalizeUploadSession(uploadSession);
  const { sizeBytes } = session;
  if (!fileHandle && !readText(filePath)) throw new Error("Desktop transfer local file path is invalid.");
  // Opened once, so that a file that is replaced meanwhile arrives as it was.
  const file = fileHandle ?? (await open(filePath!, READ));
  const stop = new AbortController();
  const transfer: Transfer = {
    file,
    signal: signal ? AbortSignal.any([signal, stop.signal]) : stop.signal,
    sizeBytes,
    report: (uploadedBytes) =>
      onProgress?.({ totalBytes: sizeBytes, uploadedBytes: Math.min(uploadedBytes, sizeBytes) }),
  };
  try {
    const details = await file.stat();
    if (!details.isFile()) throw new Error("Desktop transfer source is no longer a file.");
    const hasGrown = sizeBytes === digestedBytes && details.size > sizeBytes;
    if (details.size !== sizeBytes && !hasGrown) throw new Error("Desktop transfer source file size changed.");
    if (session.uploadStrategy === "single_put") {
      await uploadSinglePutTransfer(transfer, session.singlePutUpload.uploadUrl, session.contentType);
      return { completedParts: [] };
    }
    return { completedParts: await uploadMultipartTransfer(transfer, session.multipartUpload.parts, stop) };
  } finally {
    if (!fileHandle) await file.close().catch(() => {});
  }
}

async function uploadSinglePutTransfer(
  { report, sizeBytes, ...source }: Transfer,
  uploadUrl: URL,
  contentType: string,
): Promise<void> {
  await putFileRange({
    ...source,
    startByte: 0,
    endByteExclusive: sizeBytes,
    uploadUrl,
    headers: { "content-type": contentType },
    onProgress: report,
  });
  report(sizeBytes);
}

/**
 * Sends the parts in parallel. The first failure stops the others, and is thrown once nothing reads the file any more.
 */
async function uploadMultipartTransfer(
  { report, sizeBytes, ...source }: Transfer,
  parts: readonly MultipartPart[],
  stop: AbortController,
): Promise<DesktopObjectTransferUploadResult["completedParts"]> {
  const sentBytes = parts.map(() => 0);
  const setSent = (index: number, byteCount: number) => {
    sentBytes[index] = byteCount;
    report(sentBytes.reduce((sum, count) => sum + count));
  };
  const etags: string[] = [];
  const waiting = parts.entries();
  report(0);
  const workers = Array.from({ length: DESKTOP_OBJECT_TRANSFER_PART_CONCURRENCY }, async () => {
    // All workers take their parts from the same iterator.
    for (const [index, { partNumber: _, ...range }] of waiting) {
      const etag = await putFileRange({ ...source, ...range, onProgress: (byteCount) => setSent(index, byteCount) });
      setSent(index, range.endByteExclusive - range.startByte);
      if (!etag) throw new Error("Desktop transfer multipart upload part missing ETag.");
      etags[index] = etag;
    }
  });
  try {
    await Promise.all(workers);
  } catch (error) {
    stop.abort(error);
    await Promise.allSettled(workers);
    throw error;
  }
  report(sizeBytes);
  return parts.map(({ partNumber }, index) => ({ etag: etags[index]!, partNumber }));
}

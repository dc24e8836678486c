/*
 * Sends one part through the shared retry logic and returns its number with the ETag from storage.
 * It ties the URL refresh to the part number, so the retry logic needs to know nothing about
 * parts.
 */
import type { CompletedMultipartPart, MultipartPartRange } from "../../state/multipart-upload-state.ts";
import { type PutWithRetriesOptions, putFileRangeWithRetries } from "./put-file-range-with-retries.ts";
import { createDesktopInitBundleUploadInterruptedError, isRetryableDesktopInitUploadError } from "./upload-errors.ts";

export interface MultipartUploadPartRange extends MultipartPartRange {
  uploadUrl: string;
}

export interface UploadFilePartOptions
  extends Pick<PutWithRetriesOptions, "filePath" | "onRecovered" | "onRetry" | "signal" | "timing"> {
  part: MultipartUploadPartRange;
  /**
   * Receives the bytes of the current attempt so far, not an increment. Zero takes the part's
   * count back.
   */
  onPartBytes(count: number): void;
  refreshPartUploadUrl(partNumber: number): Promise<string>;
}

/** Sends one part. If all attempts fail for temporary reasons, the error says that the upload was interrupted. */
export async function uploadFilePartWithRetries({
  onPartBytes,
  part: { partNumber, ...range },
  refreshPartUploadUrl,
  ...transfer
}: UploadFilePartOptions): Promise<CompletedMultipartPart> {
  const refreshUploadUrl = () => refreshPartUploadUrl(partNumber);
  const { etag } = await putFileRangeWithRetries({
    ...transfer,
    ...range,
    onAttemptBytes: onPartBytes,
    refreshUploadUrl,
  }).catch((error: unknown) => {
    // Permanent failures such as a 404, and cancellation, pass through unchanged.
    throw isRetryableDesktopInitUploadError(error) ? createDesktopInitBundleUploadInterruptedError(error) : error;
  });
  // Checked after the retries, so a missing ETag fails at once without sending the part again.
  if (!etag) throw new Error("S3 multipart upload part did not return an ETag.");
  return { partNumber, etag };
}

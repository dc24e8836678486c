/*
 * Sends a file as a single range and reports its progress. Events from the retry logic go through
 * the reporter's queue together with the reports, and the queue is flushed before the function
 * returns or throws.
 */
import { stat } from "node:fs/promises";
import { type BundleUploadProgress, createUploadProgressReporter } from "./create-upload-progress-reporter.ts";
import type { PutFileRangeResult } from "./put-file-range.ts";
import { type PutWithRetriesOptions, putFileRangeWithRetries } from "./put-file-range-with-retries.ts";

export interface UploadFileOptions
  extends Pick<PutWithRetriesOptions, "filePath" | "headers" | "onRecovered" | "onRetry" | "signal" | "timing"> {
  uploadUrl: string | null | undefined;
  onProgress?(progress: BundleUploadProgress): unknown;
}

/** Sends a whole file in one request. */
export async function uploadFileWithProgress({
  onProgress,
  onRecovered,
  onRetry,
  uploadUrl,
  ...transfer
}: UploadFileOptions): Promise<PutFileRangeResult> {
  if (!uploadUrl) throw new Error("Desktop init upload URL is missing.");
  // The size serves both as the end of the range and as the total of the reports, so the two
  // agree.
  const { size } = await stat(transfer.filePath);
  const reporter = createUploadProgressReporter({ onProgress, totalBytes: size });
  try {
    const result = await putFileRangeWithRetries({
      ...transfer,
      uploadUrl,
      endByteExclusive: size,
      // Nothing is confirmed until the single request succeeds. A count of zero is forced so that
      // a restarted attempt shows its loss of progress.
      onAttemptBytes: (transferringBytes) =>
        reporter.setProgress({ confirmedBytes: 0, transferringBytes }, { force: transferringBytes === 0 }),
      onRetry: (event) => reporter.enqueue(() => onRetry?.(event)),
      onRecovered: () => reporter.enqueue(() => onRecovered?.()),
    });
    reporter.setProgress({ confirmedBytes: size, transferringBytes: 0 });
    await reporter.flush();
    return result;
  } catch (error) {
    // A failing listener must not replace the error of the upload.
    await reporter.flush().catch(() => {});
    throw error;
  }
}

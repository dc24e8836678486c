/*
 * Uploads the parts with a few workers that share one iterator, one progress reporter and the
 * counters for confirmed and transferring bytes. A finished part moves from the transferring
 * counter to the confirmed one and is handed to `onPartComplete`. When a worker fails, the others
 * are aborted and awaited, and then the first error is thrown.
 */
import type { CompletedMultipartPart, MultipartPartRange } from "../../state/multipart-upload-state.ts";
import { type BundleUploadProgress, createUploadProgressReporter } from "./create-upload-progress-reporter.ts";
import {
  calculateCompletedMultipartBytes,
  getMultipartPartByteLength,
  mergeCompletedMultipartParts,
} from "./multipart-parts.ts";
import type { BundleUploadRetryEvent } from "./put-file-range-with-retries.ts";
import { createUploadAbortError } from "./upload-errors.ts";
import {
  type MultipartUploadPartRange,
  type UploadFilePartOptions,
  uploadFilePartWithRetries,
} from "./upload-file-part-with-retries.ts";

const UPLOAD_PART_CONCURRENCY = 3;

export interface UploadMultipartFileOptions
  extends Pick<UploadFilePartOptions, "filePath" | "refreshPartUploadUrl" | "signal" | "timing"> {
  /** The parts that still have to be sent. */
  parts: readonly MultipartUploadPartRange[];
  /** All parts of the file. */
  allParts?: readonly MultipartPartRange[];
  completedParts?: readonly CompletedMultipartPart[];
  totalBytes: number;
  /** Called for each complete part in place of `onProgress`. Only the worker that has sent the part waits for it. */
  onPartComplete(part: CompletedMultipartPart, progress: { transferringBytes: number }): Promise<unknown>;
  onProgress(progress: BundleUploadProgress): unknown;
  onRetry?(event: BundleUploadRetryEvent & { partNumber: number }): unknown;
  onRecovered?(partNumber: number): unknown;
}

/** Sends parts of a file side by side. Returns all parts that storage has then. The first failure stops the others. */
export async function uploadMultipartFileWithProgress({
  allParts,
  completedParts = [],
  onPartComplete,
  onProgress,
  onRecovered,
  onRetry,
  parts,
  signal,
  totalBytes,
  ...transfer
}: UploadMultipartFileOptions): Promise<CompletedMultipartPart[]> {
  const reporter = createUploadProgressReporter({ onProgress, totalBytes });
  const completed = mergeCompletedMultipartParts(completedParts);
  const transferring = new Map<number, number>();
  // Completed parts carry no byte range, so their sizes are looked up in `allParts`. `parts`
  // suffices only if it includes them.
  let confirmedBytes = calculateCompletedMultipartBytes(completed, allParts ?? parts);
  report({ force: true });

  const stop = new AbortController();
  // Fires when the caller cancels or a worker fails, whichever comes first.
  const stopped = signal ? AbortSignal.any([signal, stop.signal]) : stop.signal;
  const waiting = parts.values();
  // With no parts there are no workers, and the function goes straight to the final report.
  const workers = Array.from({ length: Math.min(UPLOAD_PART_CONCURRENCY, parts.length) }, async () => {
    // All workers take their parts from the same iterator.
    for (const part of waiting) {
      // Keeps a worker that has just finished a part from starting another after a stop.
      stopped.throwIfAborted();
      await sendPart(part);
    }
  });
  try {
    // Rejects at the first failure while the other workers are still running.
    await Promise.all(workers);
  } catch (error) {
    stop.abort(createUploadAbortError());
    // Without this wait, parts could still change the counters or call back after the function has
    // thrown.
    await Promise.allSettled(workers);
    // Unfinished parts have to be sent again from their start, so their bytes no longer count.
    transferring.clear();
    report();
    await reporter.flush().catch(() => {});
    // The workers stopped above fail with abort errors, which are dropped in favor of the one that
    // caused the stop.
    throw error;
  }
  report();
  await reporter.flush();
  return mergeCompletedMultipartParts(completed);

  async function sendPart(part: MultipartUploadPartRange): Promise<void> {
    const { partNumber } = part;
    const done = await uploadFilePartWithRetries({
      ...transfer,
      part,
      signal: stopped,
      onPartBytes(count) {
        if (count > 0) transferring.set(partNumber, count);
        else transferring.delete(partNumber);
        report({ force: count === 0 });
      },
      onRetry: (event) => reporter.enqueue(() => onRetry?.({ ...event, partNumber })),
      onRecovered: () => reporter.enqueue(() => onRecovered?.(partNumber)),
    });
    // No `await` separates these three steps, so no report can count the part twice or miss it.
    // For a 4-byte part, 4 leaves the transferring sum as 4 joins the confirmed bytes.
    transferring.delete(partNumber);
    completed.push(done);
    confirmedBytes += getMultipartPartByteLength(part);
    // The sum covers the parts still under way in other workers. If the callback rejects, this
    // worker fails and the whole upload stops.
    await onPartComplete(done, { transferringBytes: countTransferringBytes() });
  }

  function report(options?: { force: boolean }): void {
    reporter.setProgress({ confirmedBytes, transferringBytes: countTransferringBytes() }, options);
  }

  function countTransferringBytes(): number {
    return [...transferring.values()].reduce((sum, count) => sum + count, 0);
  }
}

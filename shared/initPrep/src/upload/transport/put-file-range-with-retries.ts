import { readRecord } from "@orvane/forgebay-core/read-value";
import { EXPECTATION_FAILED } from "@orvane/forgebay-core/send-file-range";
import { type PutFileRangeOptions, type PutFileRangeResult, putFileRange } from "./put-file-range.ts";
import { isDesktopInitUploadRejectedError, isRetryableDesktopInitUploadError } from "./upload-errors.ts";
import { calculateRetryDelayMs, UPLOAD_TIMING } from "./upload-timing.ts";

const UPLOAD_RETRY_COUNT = 6;

export interface BundleUploadRetryEvent {
  /** The number of the failed attempt, counted from 1. */
  attempt: number;
  delayMs: number;
  error: unknown;
}

export interface PutWithRetriesOptions extends Omit<PutFileRangeOptions, "onBytes"> {
  /** Called with the number of bytes that the attempt has sent so far; 0 when it has failed. */
  onAttemptBytes(count: number): void;
  /** Called after a failure, and awaited before the next attempt. */
  onRetry?(event: BundleUploadRetryEvent): unknown;
  /** Called after a success that took more than one attempt. */
  onRecovered?(): unknown;
  /** Called once, when storage no longer accepts the URL. */
  refreshUploadUrl?(): Promise<string>;
}

/** Sends a part of a file, and retries after temporary failures. */
export async function putFileRangeWithRetries({
  onAttemptBytes,
  onRecovered,
  onRetry,
  refreshUploadUrl,
  uploadUrl,
  ...range
}: PutWithRetriesOptions): Promise<PutFileRangeResult> {
  const { signal, timing = UPLOAD_TIMING } = range;
  let url = uploadUrl;
  let isRefreshed = false;
  let asksFirst = true;
  for (let attempt = 1; ; ) {
    let sentBytes = 0;
    const onBytes = (count: number) => {
      sentBytes += count;
      onAttemptBytes(sentBytes);
    };
    try {
      const result = await putFileRange({ ...range, asksFirst, uploadUrl: url, onBytes });
      if (attempt > 1 || isRefreshed) await onRecovered?.();
      return result;
    } catch (error) {
      onAttemptBytes(0);
      signal?.throwIfAborted();
      if (asksFirst && readRecord(error).statusCode === EXPECTATION_FAILED) {
        asksFirst = false;
        continue;
      }
      if (refreshUploadUrl && !isRefreshed && isDesktopInitUploadRejectedError(error)) {
        url = await refreshUploadUrl();
        isRefreshed = true;
        continue;
      }
      if (!isRetryableDesktopInitUploadError(error) || attempt === UPLOAD_RETRY_COUNT) throw error;
      const delayMs = calculateRetryDelayMs(attempt);
      await onRetry?.({ attempt, delayMs, error });
      await timing.wait(delayMs, signal);
      attempt += 1;
    }
  }
}

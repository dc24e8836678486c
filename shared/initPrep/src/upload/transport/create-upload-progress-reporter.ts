export interface BundleUploadProgress {
  /** How many bytes storage has confirmed. */
  confirmedBytes: number;
  /** How many bytes are in requests that haven't ended. */
  transferringBytes: number;
  uploadedBytes: number;
  totalBytes: number;
}

export interface UploadProgressReporter {
  /** `force` reports at once. By default, a small change soon after the last report waits for a later report. */
  setProgress(bytes: { confirmedBytes: number; transferringBytes: number }, options?: { force?: boolean }): void;
  /** Runs a step after the reports made so far. */
  enqueue(step: () => unknown): Promise<unknown>;
  /** Resolves once the latest progress is reported. */
  flush(): Promise<unknown>;
}

const UPLOAD_PROGRESS_MIN_INTERVAL_MS = 1_000;
const UPLOAD_PROGRESS_MIN_BYTES = 8 * 1024 ** 2;

/** Runs reports and enqueued steps one after another. Once one has failed, later ones aren't run and fail, too. */
export function createUploadProgressReporter({
  onProgress,
  totalBytes,
}: {
  onProgress?(progress: BundleUploadProgress): unknown;
  totalBytes: number;
}): UploadProgressReporter {
  let current = { confirmedBytes: 0, transferringBytes: 0 };
  let reported = { uploadedBytes: 0, at: Number.NEGATIVE_INFINITY };
  let isReported = false;
  let isTelling = false;
  let queue: Promise<unknown> = Promise.resolve();

  return { setProgress, enqueue, flush };

  function setProgress({ confirmedBytes, transferringBytes }: typeof current, { force = false } = {}) {
    const confirmed = Math.min(confirmedBytes, totalBytes);
    current = { confirmedBytes: confirmed, transferringBytes: Math.min(transferringBytes, totalBytes - confirmed) };
    isReported = false;
    report(force);
  }

  function report(force: boolean) {
    const uploadedBytes = current.confirmedBytes + current.transferringBytes;
    const isDue =
      force ||
      uploadedBytes === totalBytes ||
      Math.abs(uploadedBytes - reported.uploadedBytes) >= UPLOAD_PROGRESS_MIN_BYTES ||
      performance.now() - reported.at >= UPLOAD_PROGRESS_MIN_INTERVAL_MS;
    // Slow listeners get fewer reports, rather than ever later ones.
    if (!onProgress || !isDue || (isTelling && !force)) return;
    isReported = true;
    reported = { uploadedBytes, at: performance.now() };
    const progress = { ...current, uploadedBytes, totalBytes };
    isTelling = true;
    enqueue(async () => {
      await onProgress(progress);
      isTelling = false;
    }).catch(() => {});
  }

  function enqueue(step: () => unknown): Promise<unknown> {
    queue = queue.then(step);
    // Prevents an unhandled rejection: the caller of `flush` gets the failure.
    queue.catch(() => {});
    return queue;
  }

  function flush(): Promise<unknown> {
    if (!isReported) report(true);
    return queue;
  }
}

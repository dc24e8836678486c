export interface BundleUploadProgress {
  /** What storage has. */
  confirmedBytes: number;
  /** What is on its way in requests that haven't ended. */
  transferringBytes: number;
  uploadedBytes: number;
  totalBytes: number;
}

export interface UploadProgressReporter {
  /** Without force, a small change soon after the last report goes out with a later one. */
  setProgress(bytes: { confirmedBytes: number; transferringBytes: number }, options?: { force?: boolean }): void;
  /** Runs a step after the reports made so far. */
  enqueue(step: () => unknown): Promise<unknown>;
  /** Resolves when everybody has heard how far it is. */
  flush(): Promise<unknown>;
}

const UPLOAD_PROGRESS_MIN_INTERVAL_MS = 1_000;
const UPLOAD_PROGRESS_MIN_BYTES = 8 * 1024 ** 2;

/** Tells one thing after the other. Once a listener has failed, nothing more is told, and all that follows fails too. */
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
    // Slow listeners hear less often, rather than later and later.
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
    // Whoever flushes hears of a failure.
    queue.catch(() => {});
    return queue;
  }

  function flush(): Promise<unknown> {
    if (!isReported) report(true);
    return queue;
  }
}

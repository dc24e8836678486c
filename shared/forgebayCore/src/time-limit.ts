/** Longer timers fire at once. */
export const LONGEST_TIMER_MS = 2 ** 31 - 1;

export const TIMED_OUT = Symbol("timed out");

/** Waits without keeping the process alive. */
export async function delay(durationMs: number): Promise<void> {
  for (let leftMs = durationMs; leftMs >= 0; leftMs -= LONGEST_TIMER_MS) {
    const { promise, resolve } = Promise.withResolvers<void>();
    setTimeout(resolve, Math.min(leftMs, LONGEST_TIMER_MS)).unref();
    await promise;
  }
}

/** The promise's outcome, or `TIMED_OUT` when it takes too long. Its late outcome is dropped. */
export async function within<T>(promise: Promise<T>, timeoutMs: number): Promise<T | typeof TIMED_OUT> {
  const timeout = Promise.withResolvers<typeof TIMED_OUT>();
  const timer = setTimeout(() => timeout.resolve(TIMED_OUT), timeoutMs).unref();
  try {
    return await Promise.race([promise, timeout.promise]);
  } finally {
    clearTimeout(timer);
  }
}

/** The promise's outcome, or a failure with `message` when it takes too long. */
export async function withTimeout<T>(promise: Promise<T>, timeoutMs: number, message: string): Promise<T> {
  const outcome = await within(promise, timeoutMs);
  if (outcome === TIMED_OUT) throw new Error(message);
  return outcome;
}

/** The promise's outcome, or the signal's reason as soon as it fires. */
export async function untilAborted<T>(promise: Promise<T>, signal: AbortSignal): Promise<T> {
  const aborted = Promise.withResolvers<never>();
  const abort = () => aborted.reject(signal.reason);
  signal.addEventListener("abort", abort, { once: true });
  if (signal.aborted) abort();
  try {
    return await Promise.race([aborted.promise, promise]);
  } finally {
    signal.removeEventListener("abort", abort);
  }
}

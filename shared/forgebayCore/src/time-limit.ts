/** Longer timers fire at once. */
export const LONGEST_TIMER_MS = 2 ** 31 - 1;

export const TIMED_OUT = Symbol("timed out");

const LIMIT_STEP_MS = 1_000;

/**
 * Calls back after this much time, not counting sleep, and returns a function that cancels that. On macOS, timers
 * continue during sleep, so the limit is counted in short steps: a sleep can only use up one of them.
 */
export function startTimeLimit(limitMs: number, onReached: () => void): () => void {
  let timer: NodeJS.Timeout;
  const wait = (leftMs: number) => {
    const next = () => (leftMs > LIMIT_STEP_MS ? wait(leftMs - LIMIT_STEP_MS) : onReached());
    timer = setTimeout(next, Math.min(leftMs, LIMIT_STEP_MS)).unref();
  };
  wait(limitMs);
  return () => clearTimeout(timer);
}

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
  const endLimit = startTimeLimit(timeoutMs, () => timeout.resolve(TIMED_OUT));
  try {
    return await Promise.race([promise, timeout.promise]);
  } finally {
    endLimit();
  }
}

/** The promise's outcome, or a failure with `message` when it takes too long. */
export async function withTimeout<T>(promise: Promise<T>, timeoutMs: number, message: string): Promise<T> {
  const outcome = await within(promise, timeoutMs);
  if (outcome === TIMED_OUT) throw new Error(message);
  return outcome;
}

/** Settles like the promise, or rejects with the signal's reason as soon as the signal aborts. */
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

/** Longer timers fire at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** Waits without keeping the process alive. */
export async function delay(durationMs: number): Promise<void> {
  for (let leftMs = durationMs; leftMs >= 0; leftMs -= LONGEST_TIMER_MS) {
    const { promise, resolve } = Promise.withResolvers<void>();
    setTimeout(resolve, Math.min(leftMs, LONGEST_TIMER_MS)).unref();
    await promise;
  }
}

/** The promise's outcome, or a failure with `message` when it takes too long. Its late outcome is dropped. */
export async function withTimeout<T>(promise: Promise<T>, timeoutMs: number, message: string): Promise<T> {
  const timeout = Promise.withResolvers<never>();
  const timer = setTimeout(() => timeout.reject(new Error(message)), timeoutMs).unref();
  try {
    return await Promise.race([promise, timeout.promise]);
  } finally {
    clearTimeout(timer);
  }
}

export function createDesktopSignInCanceledError(): Error {
  const error = new Error("Desktop sign-in canceled.");
  error.name = "AbortError";
  return error;
}

export function throwIfSignalAborted(signal: AbortSignal | null | undefined): void {
  if (signal?.aborted) throw createDesktopSignInCanceledError();
}

/** The promise's outcome, or the cancellation error as soon as the signal fires. */
export async function untilCanceled<T>(promise: Promise<T>, signal: AbortSignal | null | undefined): Promise<T> {
  if (!signal) return promise;
  throwIfSignalAborted(signal);
  const canceled = Promise.withResolvers<never>();
  const cancel = () => canceled.reject(createDesktopSignInCanceledError());
  signal.addEventListener("abort", cancel, { once: true });
  try {
    return await Promise.race([promise, canceled.promise]);
  } finally {
    signal.removeEventListener("abort", cancel);
  }
}

/*
 * Gives every way of canceling a sign-in the same error, whether a step checks the signal or a
 * wait is interrupted.
 */
import { untilAborted } from "@orvane/forgebay-core/time-limit";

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
  try {
    return await untilAborted(promise, signal);
  } catch (error) {
    // Asks the signal, not the error, so a failure that surfaces after the abort counts as a
    // cancellation too.
    throw signal.aborted ? createDesktopSignInCanceledError() : error;
  }
}

import { AsyncLocalStorage } from "node:async_hooks";

const signals = new AsyncLocalStorage<AbortSignal>();

/**
 * Runs a step that the signal can stop at any point: programs that it has started are stopped, and its loops, which
 * call `throwIfStopped`, fail with the signal's reason.
 */
export function runUntilStopped<Result>(signal: AbortSignal, step: () => Promise<Result>): Promise<Result> {
  return signals.run(signal, step);
}

/** The stop signal of the running step; undefined if it can't be stopped. */
export function getStopSignal(): AbortSignal | undefined {
  return signals.getStore();
}

export function throwIfStopped(): void {
  getStopSignal()?.throwIfAborted();
}

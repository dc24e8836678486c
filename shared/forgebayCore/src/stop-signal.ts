import { AsyncLocalStorage } from "node:async_hooks";

const signals = new AsyncLocalStorage<AbortSignal>();

/**
 * Runs a step that ends with the signal, wherever it is: programs that it starts are stopped, and its loops, which ask
 * `throwIfStopped`, fail with the signal's reason.
 */
export function runUntilStopped<Result>(signal: AbortSignal, step: () => Promise<Result>): Promise<Result> {
  return signals.run(signal, step);
}

/** Of the step that runs here; undefined when nobody can stop it. */
export function getStopSignal(): AbortSignal | undefined {
  return signals.getStore();
}

export function throwIfStopped(): void {
  getStopSignal()?.throwIfAborted();
}

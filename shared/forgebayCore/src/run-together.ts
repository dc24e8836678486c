import { getStopSignal, runUntilStopped, throwIfStopped } from "./stop-signal.ts";

type Steps<Results extends readonly unknown[]> = { [Index in keyof Results]: () => Promise<Results[Index]> };

/** Runs steps side by side. The first failure stops the others. The call ends only when all steps have ended. */
export async function runTogether<Results extends readonly unknown[]>(...steps: Steps<Results>): Promise<Results> {
  throwIfStopped();
  const failure = new AbortController();
  const outerSignal = getStopSignal();
  const signal = outerSignal ? AbortSignal.any([outerSignal, failure.signal]) : failure.signal;
  const running = steps.map(async (step) => {
    try {
      return await runUntilStopped(signal, step);
    } catch (error) {
      failure.abort(error);
      throw error;
    }
  });
  await Promise.allSettled(running);
  failure.signal.throwIfAborted();
  return (await Promise.all(running)) as unknown as Results;
}

import { monitorEventLoopDelay } from "node:perf_hooks";
import type { Comparison } from "./print-comparison.ts";

export interface TurnsComparison extends Comparison {
  /** What the client's step left in this process's memory, at most. */
  addedMegabytes: number;
  /** The longest time in which a window would have had no answer. */
  longestBlockMs: number;
}

/** Takes the client's step and another one in turns, so that both meet the same load. */
export async function compareInTurns(
  runs: number,
  ours: () => Promise<void>,
  theirs: () => Promise<void>,
): Promise<TurnsComparison> {
  const result = { ours: [] as number[], theirs: [] as number[], addedMegabytes: 0, longestBlockMs: 0 };
  for (let run = 0; run <= runs; run += 1) {
    const before = process.memoryUsage.rss();
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    const time = await measure(ours);
    delay.disable();
    const addedMegabytes = (process.memoryUsage.rss() - before) / 1024 ** 2;
    const otherTime = await measure(theirs);
    // The first run fills the caches.
    if (run === 0) continue;
    result.ours.push(time);
    result.theirs.push(otherTime);
    result.addedMegabytes = Math.max(result.addedMegabytes, addedMegabytes);
    result.longestBlockMs = Math.max(result.longestBlockMs, delay.max / 1e6);
  }
  return result;
}

async function measure(step: () => Promise<void>): Promise<number> {
  const startedAt = performance.now();
  await step();
  return performance.now() - startedAt;
}

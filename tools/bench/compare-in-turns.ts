import { monitorEventLoopDelay } from "node:perf_hooks";

/** In milliseconds. */
export interface Comparison {
  /** One time for each run of the client ... */
  ours: number[];
  /** ... and of what it is measured beside, in the same minutes. */
  theirs: number[];
  /** What the client's runs cost the process that they share with the windows, at most. */
  costs?: { addedMegabytes: number; longestBlockMs: number };
}

/** Takes turns, so that both meet the same load. The first run of each only fills caches. */
export async function compareInTurns(
  runs: number,
  ours: () => Promise<number>,
  theirs: () => Promise<number>,
): Promise<Comparison> {
  const result: Comparison = { ours: [], theirs: [] };
  for (let run = 0; run <= runs; run += 1) {
    const times = [await ours(), await theirs()] as const;
    if (run === 0) continue;
    result.ours.push(times[0]);
    result.theirs.push(times[1]);
  }
  return result;
}

/** Compares two pieces of work, of which the client's is done in this process, which has nothing else to do. */
export async function compareWork(
  runs: number,
  ours: () => Promise<void>,
  theirs: () => Promise<void>,
): Promise<Comparison> {
  const costs: { addedMegabytes: number; blockMs: number }[] = [];
  const watchOurs = async () => {
    const before = process.memoryUsage.rss();
    using delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    const ms = await measureTime(ours);
    costs.push({ addedMegabytes: (process.memoryUsage.rss() - before) / 1024 ** 2, blockMs: delay.max / 1e6 });
    return ms;
  };
  const comparison = await compareInTurns(runs, watchOurs, () => measureTime(theirs));
  const counting = costs.slice(1);
  return {
    ...comparison,
    costs: {
      addedMegabytes: Math.max(...counting.map(({ addedMegabytes }) => addedMegabytes)),
      longestBlockMs: Math.max(...counting.map(({ blockMs }) => blockMs)),
    },
  };
}

export async function measureTime(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

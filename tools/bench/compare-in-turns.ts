import { monitorEventLoopDelay } from "node:perf_hooks";

/** Times are in milliseconds. */
export interface Comparison {
  /** The client's time in each run. */
  ours: number[];
  /** The times of the program that the client is compared with. Its runs alternate with the client's. */
  theirs: number[];
  /** The highest costs of a run to the client's process, which in real use also has to serve the windows. */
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

/** Like `compareInTurns`, but also measures what the client's work costs this process, which is otherwise idle. */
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

import type { ProbeResult } from "./start-url-probe.ts";

const PROBE_DELAY_MS = 5_000;

export interface ReachabilityCheck extends ProbeResult {
  durationMs: number;
}

export interface ReachabilityWatch {
  start(): void;
  stop(): void;
}

/** Asks again and again whether a slow navigation's server answers at all. */
export function createReachabilityWatch({
  getTargetUrl,
  onChecked,
  probe,
}: {
  getTargetUrl(): string | null;
  onChecked(check: ReachabilityCheck): void;
  probe(url: string): Promise<ProbeResult>;
}): ReachabilityWatch {
  let timer: NodeJS.Timeout | undefined;
  let generation = 0;

  return { start, stop };

  function start(): void {
    stop();
    timer = setTimeout(() => void check(), PROBE_DELAY_MS).unref();
  }

  function stop(): void {
    clearTimeout(timer);
    generation += 1;
  }

  async function check(): Promise<void> {
    const asked = generation;
    const targetUrl = getTargetUrl();
    if (targetUrl === null) return;
    const startedAtMs = Date.now();
    const result = await probe(targetUrl);
    if (asked !== generation) return;
    // An answer about another address says nothing about the navigation on its way now.
    if (targetUrl === getTargetUrl()) onChecked({ ...result, durationMs: Math.max(0, Date.now() - startedAtMs) });
    start();
  }
}

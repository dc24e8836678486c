import { TIMED_OUT, within } from "@orvane/forgebay-core/time-limit";
import type { ProbeResult, StartUrlProbe } from "./start-url-probe.ts";

const PROBE_DELAY_MS = 5_000;
/** A service that takes longer to answer counts as slow, not yet as unreachable. */
const QUICK_ANSWER_MS = 1_500;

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
  onSlow,
  probe,
}: {
  getTargetUrl(): string | null;
  onChecked(check: ReachabilityCheck): void;
  /** The service hasn't answered quickly, but still may. */
  onSlow(): void;
  probe: StartUrlProbe;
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
    const answer = probe(targetUrl);
    if ((await within(answer, QUICK_ANSWER_MS)) === TIMED_OUT && asked === generation) onSlow();
    const result = await answer;
    if (asked !== generation) return;
    // An answer about another address says nothing about the navigation on its way now.
    if (targetUrl === getTargetUrl()) onChecked({ ...result, durationMs: Math.max(0, Date.now() - startedAtMs) });
    if (asked === generation) start();
  }
}

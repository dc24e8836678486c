import { createHistogram } from "node:perf_hooks";
import type { PlatformPowerMonitor } from "../platform/system.ts";
import { LOG_TAG } from "./log-tag.ts";

export const STALL_MONITOR_SAMPLE_INTERVAL_MS = 1_000;
export const STALL_MONITOR_RESOLUTION_MS = 20;
export const STALL_THRESHOLD_MS = 400;

/** Warns when the main thread was blocked so long that the windows stopped answering. */
export function startDesktopMainThreadStallMonitor({
  getContext = () => ({}),
  log = console,
  powerMonitor,
  resolutionMs = STALL_MONITOR_RESOLUTION_MS,
  sampleIntervalMs = STALL_MONITOR_SAMPLE_INTERVAL_MS,
  stallThresholdMs = STALL_THRESHOLD_MS,
}: {
  getContext?: () => Record<string, unknown>;
  log?: Pick<Console, "warn">;
  powerMonitor: Pick<PlatformPowerMonitor, "on" | "removeListener">;
  resolutionMs?: number;
  sampleIntervalMs?: number;
  stallThresholdMs?: number;
}): { stop(): void } {
  // Not Node's own event-loop monitor: it misses a block that begins right after a reset.
  const gaps = createHistogram();
  let lastFiring = performance.now();
  let isAsleep = false;
  const probe = setInterval(recordGap, Math.max(1, Math.round(resolutionMs))).unref();
  const timer = setInterval(judge, Math.max(100, Math.round(sampleIntervalMs))).unref();
  powerMonitor.on("suspend", fallAsleep);
  powerMonitor.on("resume", wakeUp);

  return {
    stop() {
      clearInterval(probe);
      clearInterval(timer);
      powerMonitor.removeListener("suspend", fallAsleep);
      powerMonitor.removeListener("resume", wakeUp);
    },
  };

  function fallAsleep(): void {
    isAsleep = true;
  }

  /**
   * Ignores the time that the computer slept. On macOS, the clock continues meanwhile, and the probe can fire before
   * the `resume` event.
   */
  function wakeUp(): void {
    isAsleep = false;
    lastFiring = performance.now();
  }

  function recordGap(): void {
    if (isAsleep) return;
    const now = performance.now();
    gaps.record(Math.max(1, Math.round((now - lastFiring) * 1e6)));
    lastFiring = now;
  }

  function judge(): void {
    if (gaps.max / 1e6 >= stallThresholdMs) {
      log.warn(LOG_TAG, "main thread stall detected", {
        maxMs: toMilliseconds(gaps.max),
        meanMs: toMilliseconds(gaps.mean),
        p99Ms: toMilliseconds(gaps.percentile(99)),
        ...getContext(),
      });
    }
    gaps.reset();
  }
}

function toMilliseconds(nanoseconds: number): number | null {
  return Number.isFinite(nanoseconds) ? Math.round(nanoseconds / 1e6) : null;
}

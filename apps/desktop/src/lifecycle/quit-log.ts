/*
 * Builds the log lines of a quit from the live quit state, which it reads afresh for each line and
 * never changes.
 */
import { LOG_TAG } from "./log-tag.ts";
import type { QuitState } from "./quit-state.ts";

export type QuitLog = ReturnType<typeof createQuitLog>;

/** Logs each step of a quit, with the quit's state. */
export function createQuitLog({ now, state }: { now(): number; state: Readonly<QuitState> }) {
  return { getQuitLogContext, logQuitProgress };

  function getQuitLogContext() {
    const { lastQuitRequest, ...flags } = state;
    return {
      ...flags,
      quitRequestAgeMs: lastQuitRequest ? roundDurationMs(now() - lastQuitRequest.startedAtMs) : null,
      quitSource: lastQuitRequest?.source ?? null,
    };
  }

  function logQuitProgress(phase: string, fields: Record<string, unknown> = {}) {
    // `fields` come last, so they win over a state field of the same name.
    console.info(LOG_TAG, "quit progress", { phase, ...getQuitLogContext(), ...fields });
  }
}

/**
 * Gives whole milliseconds, never below 0: 12.6 becomes 13 and -3.2 becomes 0.
 */
export function roundDurationMs(value: number): number | null {
  return Number.isFinite(value) ? Math.max(0, Math.round(value)) : null;
}

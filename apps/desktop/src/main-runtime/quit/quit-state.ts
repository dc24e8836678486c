import { LOG_TAG } from "../../foundation/log-tag.ts";

/** What a run knows about its own end. There is no way back: nothing here is cleared but a failed restart. */
export interface QuitState {
  quitRequested: boolean;
  quitPreparationComplete: boolean;
  updateInstallRequestedOnQuit: boolean;
  restartRequestedOnQuit: boolean;
  /** The first request; later ones don't replace it. */
  lastQuitRequest: { source: string; startedAtMs: number } | null;
}

export interface QuitLog {
  readonly state: QuitState;
  getQuitLogContext(): Record<string, unknown>;
  logQuitProgress(phase: string, fields?: Record<string, unknown>): void;
}

export function createQuitLog({ now }: { now(): number }): QuitLog {
  const state: QuitState = {
    quitRequested: false,
    quitPreparationComplete: false,
    updateInstallRequestedOnQuit: false,
    restartRequestedOnQuit: false,
    lastQuitRequest: null,
  };
  return { state, getQuitLogContext, logQuitProgress };

  function getQuitLogContext() {
    const { lastQuitRequest, ...flags } = state;
    return {
      ...flags,
      quitRequestAgeMs: lastQuitRequest ? roundDurationMs(now() - lastQuitRequest.startedAtMs) : null,
      quitSource: lastQuitRequest?.source ?? null,
    };
  }

  function logQuitProgress(phase: string, fields: Record<string, unknown> = {}) {
    console.info(LOG_TAG, "quit progress", { phase, ...getQuitLogContext(), ...fields });
  }
}

export function roundDurationMs(value: number): number | null {
  return Number.isFinite(value) ? Math.max(0, Math.round(value)) : null;
}

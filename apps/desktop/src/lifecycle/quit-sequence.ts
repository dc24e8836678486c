/*
 * Leads a quit from its first request to the end of the process. `requestAppQuit` records the
 * request and asks the platform to quit; the handlers then follow the platform's stages, with the
 * clean-up at before-quit. They share one state object, which is also handed out with the log. A
 * quit that installs an update differs in two ways: it gives up the single-instance lock early,
 * and it is forced to end if the platform doesn't reach will-quit in time.
 */
import type { PlatformApp } from "../platform/app.ts";
import { type CleanUpStep, runCleanUp } from "./clean-up.ts";
import { LOG_TAG } from "./log-tag.ts";
import { createQuitLog, roundDurationMs } from "./quit-log.ts";
import { createQuitState } from "./quit-state.ts";

const FORCED_EXIT_DELAY_MS = 8_000;

export interface QuitSequenceDeps {
  app: Pick<PlatformApp, "exit" | "quit" | "releaseSingleInstanceLock">;
  /** The components' clean-up steps, in order. Called once, at the first quit. */
  cleanUpSteps(): readonly CleanUpStep[];
  getConnectionState?(): unknown;
  now?(): number;
}

export type QuitSequence = ReturnType<typeof createQuitSequence>;

/**
 * Every quit of the client goes through here: the request is recorded, the clean-up runs once, and the platform quits.
 */
export function createQuitSequence({
  app,
  cleanUpSteps,
  getConnectionState,
  now = () => performance.now(),
}: QuitSequenceDeps) {
  const state = createQuitState();
  const log = createQuitLog({ now, state });
  const { getQuitLogContext, logQuitProgress } = log;
  let lockReleased = false;
  let forcedExitTimer: NodeJS.Timeout | null = null;

  return {
    log,
    state,
    isQuitting: () => state.quitRequested,
    requestAppQuit,
    resumeQuitAfterMainWindowDestroy,
    handleBeforeQuit,
    handleWillQuit,
    handleQuit,
  };

  function requestAppQuit({ allowRelaunch = false, source = "unknown" } = {}): void {
    state.quitRequested = true;
    const repeatedRequest = state.lastQuitRequest !== null;
    // The first request wins: if the tray asks and then a menu does, the source stays the tray,
    // and the age in the log counts from the tray's request.
    state.lastQuitRequest ??= { source, startedAtMs: now() };
    // Is only ever switched on, so a later plain request doesn't take back an update install.
    if (allowRelaunch) state.updateInstallRequestedOnQuit = true;
    console.info(LOG_TAG, "desktop quit requested", {
      allowRelaunch,
      repeatedRequest,
      requestedSource: source,
      ...getQuitLogContext(),
    });
    const startedAt = now();
    app.quit();
    logQuitProgress("app.quit-dispatched", {
      appQuitCallDurationMs: roundDurationMs(now() - startedAt),
      requestedSource: source,
    });
  }

  /** Quits again: the main window refused its close request at first, which cancelled the platform's quit. */
  function resumeQuitAfterMainWindowDestroy(): void {
    logQuitProgress("resume-quit-after-main-window-destroy");
    app.quit();
  }

  // Can run several times in one quit, as a window may cancel the platform's attempt. It sets
  // `quitRequested` itself, so a quit that didn't start in `requestAppQuit` counts too; the log
  // then has null as its source.
  function handleBeforeQuit(): void {
    state.quitRequested = true;
    // Logs the lock as it was before this call: false the first time, true once an earlier call
    // has released it.
    logQuitProgress("before-quit", { singleInstanceLockReleasedForUpdateInstall: lockReleased });
    if (state.updateInstallRequestedOnQuit && !lockReleased) {
      // The updated client must be able to start while this one still ends.
      app.releaseSingleInstanceLock();
      lockReleased = true;
      console.info(LOG_TAG, "released single-instance lock", { reason: "desktop-update-install" });
    }
    prepareForQuit();
    armForcedExitTimer("before-quit");
  }

  function prepareForQuit(): void {
    if (state.quitPreparationComplete) {
      logQuitProgress("prepare-for-quit-skipped");
      return;
    }
    // Set before the steps run, so a before-quit that arrives meanwhile skips them.
    state.quitPreparationComplete = true;
    logQuitProgress("prepare-for-quit-start", { activeConnectionState: getConnectionState?.() ?? null });
    runCleanUp(cleanUpSteps(), log, now);
    // Marks only that `runCleanUp` has returned. Nothing here waits for work that a step does
    // asynchronously.
    logQuitProgress("prepare-for-quit-finished");
  }

  function armForcedExitTimer(reason: string): void {
    // A repeated before-quit keeps the running timer, so the 8 seconds count from the first one
    // and aren't extended.
    if (forcedExitTimer || !state.updateInstallRequestedOnQuit) return;
    forcedExitTimer = setTimeout(() => {
      forcedExitTimer = null;
      console.error(LOG_TAG, "desktop update quit timed out", { reason });
      app.exit(0);
    }, FORCED_EXIT_DELAY_MS);
  }

  function clearForcedExitTimer(): void {
    if (forcedExitTimer) clearTimeout(forcedExitTimer);
    forcedExitTimer = null;
  }

  function handleWillQuit(): void {
    logQuitProgress("will-quit");
    // The platform is now ending by itself. With before-quit at 0 s and will-quit at 3 s, the exit
    // due at 8 s never fires.
    clearForcedExitTimer();
  }

  function handleQuit(exitCode: number): void {
    logQuitProgress("quit", { exitCode });
    clearForcedExitTimer();
  }
}

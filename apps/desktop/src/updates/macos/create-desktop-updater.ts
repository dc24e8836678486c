/*
 * Keeps one helper process running and translates between its lines of JSON and the state that the
 * app shows. Lines from the helper become published states, crash reports or events for the cycle
 * watch; commands go back through send. When the helper ends, fails to start or is overdue,
 * handleHelperGone publishes an error and schedules start again, with growing delays. The variable
 * `helper` decides whose events count, so callbacks of a replaced process change nothing. stop and
 * prepareForQuit set isTerminated for good, after which no helper is started.
 */
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { readRecord } from "@orvane/forgebay-core/read-value";
import type { CrashReporter } from "../../foundation/crash-reporter.ts";
import type { PlatformApp } from "../../platform/app.ts";
import { createUpdaterState } from "../create-updater-state.ts";
import { createUnavailableDesktopUpdater, type DesktopUpdater } from "../desktop-updater.ts";
import { LOG_TAG } from "../log-tag.ts";
import { cleanUpAfterEarlierRuns } from "./clean-up-after-earlier-runs.ts";
import { createUpdateCycleWatch, type OverdueCycle } from "./create-update-cycle-watch.ts";
import { createUpdaterReports } from "./create-updater-reports.ts";
import { normalizeState } from "./normalize-state.ts";
import { startUpdaterHelper, type UpdaterHelper } from "./start-updater-helper.ts";
import {
  resolveDesktopUpdaterAppBundlePath,
  resolveDesktopUpdaterHelperExecutablePath,
} from "./updater-helper-paths.ts";

const MINUTE_MS = 60_000;
export const UPDATER_LIVENESS_CHECK_INTERVAL_MS = 5 * MINUTE_MS;
/** How long to wait before each restart of the helper. The last delay repeats. */
export const UPDATER_RESTART_DELAYS_MS = [MINUTE_MS, 15 * MINUTE_MS, 60 * MINUTE_MS] as const;

export interface DesktopUpdaterDeps {
  app: Pick<PlatformApp, "getPath" | "getVersion" | "isPackaged">;
  captureException?: CrashReporter["captureException"];
  platform?: NodeJS.Platform;
  resourcesPath?: string;
}

/** An installed macOS client leaves its updates to a helper program that ships inside its bundle. */
export function createDesktopUpdater(deps: DesktopUpdaterDeps): DesktopUpdater {
  const { app, platform = process.platform } = deps;
  // Development runs and other platforms get an updater that is unavailable.
  return platform === "darwin" && app.isPackaged ? createHelperUpdater(deps) : createUnavailableDesktopUpdater();
}

/** Starts the helper, watches over it and starts it again when it ends or hangs. */
function createHelperUpdater({
  app,
  captureException,
  resourcesPath = process.resourcesPath,
}: DesktopUpdaterDeps): DesktopUpdater {
  const appBundlePath = resolveDesktopUpdaterAppBundlePath(resourcesPath);
  const helperPath = resolveDesktopUpdaterHelperExecutablePath(resourcesPath);
  const cycles = createUpdateCycleWatch();
  const reports = createUpdaterReports({ appBundlePath, captureException, installedVersion: app.getVersion() });
  const { getState, publish, subscribe } = createUpdaterState(
    ({ checkedAtMs, message, phase, releaseNotesUrl, updateDisplayVersion, updateVersion }) => {
      return { checkedAtMs, message, phase, releaseNotesUrl, updateDisplayVersion, updateVersion };
    },
  );
  // Null while no helper is in charge, such as between an exit and the restart.
  let helper: UpdaterHelper | null = null;
  let isTerminated = false;
  let installOnQuitRequested = false;
  let hasCleanedUp = false;
  // Restarts scheduled since a cycle last finished; selects the next delay.
  let restartAttempts = 0;
  let restartTimer: NodeJS.Timeout | undefined;
  let livenessTimer: NodeJS.Timeout | undefined;

  return {
    checkNow,
    getState,
    handleSystemResume: cycles.handleSystemResume,
    handleSystemSuspend: cycles.handleSystemSuspend,
    isAvailable: () => true,
    prepareForQuit,
    requestQuitAndInstall,
    start,
    stop,
    subscribe,
  };

  function start(): void {
    if (isTerminated || helper) return;
    // checkNow may start the helper before the pending restart is due. Left alone, that old timer
    // could later cut short a new delay.
    clearTimeout(restartTimer);
    console.info(LOG_TAG, "starting desktop updater helper", { appBundlePath, helperPath });
    // Gives the new helper the full time to begin a cycle, whatever its predecessor did.
    cycles.handleHelperStarted();
    // The variable is never emptied, so restarts of the helper don't add a second chain of checks.
    // unref lets the process exit while the timer is pending.
    livenessTimer ??= setTimeout(checkLiveness, UPDATER_LIVENESS_CHECK_INTERVAL_MS).unref();
    try {
      helper = launchHelper();
    } catch (error) {
      // Some failures are thrown at once, such as a damaged bundle; most others come as events.
      handleHelperGone(null, errorMessage(error));
    }
    if (hasCleanedUp) return;
    hasCleanedUp = true;
    // The pid is read through a function, so a later call sees the helper of that moment.
    cleanUpAfterEarlierRuns({ app, getCurrentHelperPid: () => helper?.pid, helperPath });
  }

  // The callbacks use `launched` to tell which process they belong to. They must not run before
  // startUpdaterHelper returns, because the constant can't be read until then.
  function launchHelper(): UpdaterHelper {
    const launched = startUpdaterHelper({
      appBundlePath,
      helperPath,
      onError(error) {
        console.error(LOG_TAG, "desktop updater helper error", { error: error.message });
        handleHelperGone(launched, error.message || "Failed to start updater.");
      },
      onExit(code, signal) {
        console.info(LOG_TAG, "desktop updater helper exit", { code, signal, terminated: isTerminated });
        handleHelperGone(launched, `Desktop updater exited unexpectedly (code=${code} signal=${signal}).`);
      },
      onLine(line) {
        if (launched === helper) handleLine(line);
      },
    });
    return launched;
  }

  function handleLine(line: string): void {
    // A line that can't be parsed sets the error state but leaves the helper running; unknown
    // message types are ignored.
    try {
      const message = readRecord(JSON.parse(line));
      if (message.type === "state") publish(normalizeState(message, getState()));
      else if (message.type === "error") reports.reportHelperError(message);
      else if (message.type === "cycle-started") {
        cycles.handleCycleStarted();
        console.info(LOG_TAG, "desktop updater cycle started");
      } else if (message.type === "cycle-finished") {
        cycles.handleCycleFinished();
        // Only a finished cycle shortens the delays again. A helper that starts but keeps ending
        // early goes on to wait longer.
        restartAttempts = 0;
        const outcome = typeof message.outcome === "string" ? message.outcome : null;
        console.info(LOG_TAG, "desktop updater cycle finished", { outcome });
      }
    } catch (error) {
      setErrorState(errorMessage(error));
    }
  }

  /** Ignores a helper that was given up earlier. */
  function handleHelperGone(gone: UpdaterHelper | null, message: string, reason = "helper-exit"): void {
    if (gone !== helper) return;
    // Cleared before the restart, since start returns at once while a helper is set. It also makes
    // a second event from the same process, such as an exit after an error, count for nothing.
    helper = null;
    if (isTerminated) return;
    setErrorState(message);
    scheduleRestart(reason);
  }

  function scheduleRestart(reason: string): void {
    // Attempts 0, 1 and 2 give 1, 15 and 60 minutes; from 3 on the index finds nothing and the
    // last delay is used.
    const delayMs = UPDATER_RESTART_DELAYS_MS[restartAttempts] ?? UPDATER_RESTART_DELAYS_MS.at(-1);
    restartAttempts += 1;
    console.info(LOG_TAG, "desktop updater restart scheduled", { attempt: restartAttempts, delayMs, reason });
    restartTimer = setTimeout(start, delayMs).unref();
  }

  async function checkLiveness(): Promise<void> {
    // A helper with a ready update isn't overdue: it waits for the user, however long that takes.
    if (getState().phase === "ready" || installOnQuitRequested) cycles.startOver();
    const overdue = helper && cycles.findOverdue();
    if (overdue) await replaceStuckHelper(overdue);
    // Set after any replacement is done, so two checks don't overlap.
    if (!isTerminated) livenessTimer = setTimeout(checkLiveness, UPDATER_LIVENESS_CHECK_INTERVAL_MS).unref();
  }

  async function replaceStuckHelper(overdue: OverdueCycle): Promise<void> {
    const stuck = helper;
    const eventCount = cycles.getEventCount();
    // Before the helper is ended, because the report describes its process.
    await reports.reportOverdueCycle(overdue, getState());
    // Collecting the report takes time, in which the helper may have moved on, ended or been
    // replaced, or the app may have begun to quit. A new cycle event or a ready update spares the
    // helper.
    const hasRecovered = cycles.getEventCount() !== eventCount || getState().phase === "ready";
    if (!stuck || stuck !== helper || isTerminated || hasRecovered) return;
    stuck.send("shutdown");
    stuck.stop();
    // Doesn't wait for the exit: when that event comes, its process is no longer the current
    // helper and it is ignored.
    handleHelperGone(stuck, "The update stopped responding.", overdue.rule);
  }

  function checkNow(): boolean {
    if (isTerminated) return false;
    start();
    const requested = helper?.send("check-now") ?? false;
    console.info(LOG_TAG, "desktop updater check requested", { requested });
    return requested;
  }

  function requestQuitAndInstall(): boolean {
    const { phase, updateDisplayVersion, updateVersion } = getState();
    if (phase !== "ready") {
      console.warn(LOG_TAG, "desktop updater install rejected", { phase });
      return false;
    }
    // Just remembers the wish; prepareForQuit sends the command.
    installOnQuitRequested = true;
    console.info(LOG_TAG, "desktop updater install requested", { updateDisplayVersion, updateVersion });
    return true;
  }

  function prepareForQuit(): void {
    // Read before terminate changes it, so a second call doesn't send another command.
    const isHandedOverAlready = isTerminated;
    terminate();
    if (!helper || isHandedOverAlready) {
      console.info(LOG_TAG, "desktop updater prepareForQuit skipped");
      return;
    }
    console.info(LOG_TAG, "desktop updater prepareForQuit", { installOnQuitRequested, phase: getState().phase });
    // A ready update is installed after either command; "install-ready-update" also starts the client again.
    const isHandedOver = helper.sendLast(installOnQuitRequested ? "install-ready-update" : "shutdown");
    if (installOnQuitRequested) {
      console.info(LOG_TAG, "desktop updater install handoff", { installCommandSent: isHandedOver });
    } else if (isHandedOver) console.info(LOG_TAG, "desktop updater shutdown handoff", { mode: "end" });
    if (isHandedOver) helper.detach();
  }

  function stop(): void {
    terminate();
    if (!helper) return;
    console.info(LOG_TAG, "stopping desktop updater helper");
    helper.send("shutdown");
    helper = null;
  }

  function terminate(): void {
    isTerminated = true;
    clearTimeout(restartTimer);
    clearTimeout(livenessTimer);
  }

  // Leaves the other fields, such as the update's version, as they were.
  function setErrorState(message: string): void {
    publish({ checkedAtMs: Date.now(), message, phase: "error" });
  }
}

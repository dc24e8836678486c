/*
 * Chooses how a Linux client is updated and, for an AppImage, runs the whole cycle of check,
 * download and installation. `check` moves the published phase from "checking" through
 * "downloading" to "ready", and that phase also serves as the lock that keeps cycles from
 * overlapping. Nothing is installed before `prepareForQuit`; `requestQuitAndInstall` only sets a
 * flag, which must happen earlier to have an effect. Errors from either stage meet in `fail`,
 * which logs, reports and publishes them.
 */
import { buildSettings } from "@orvane/forgebay-core/build-settings";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { CrashReporter } from "../foundation/crash-reporter.ts";
import { findOwnAppImage } from "../foundation/find-own-app-image.ts";
import type { PlatformApp } from "../platform/app.ts";
import { type AppImageSelfUpdater, createAppImageSelfUpdater } from "./appimage-self-updater.ts";
import { createUpdaterState } from "./create-updater-state.ts";
import { createUnavailableDesktopUpdater, type DesktopUpdater, UNAVAILABLE_UPDATER_STATE } from "./desktop-updater.ts";
import { resolveLinuxInstallKind, resolveSystemUpdateCommand } from "./linux-install-kind.ts";
import { LOG_TAG } from "./log-tag.ts";
import { relaunchAppImageAfterExit } from "./relaunch-appimage-after-exit.ts";

/**
 * One hour: 60 × 60 × 1000 ms.
 */
export const LINUX_UPDATE_CHECK_INTERVAL_MS = 3_600_000;

/**
 * The optional members other than `captureException` fall back to the running process, the build
 * settings or the real relaunch, so only tests need to pass them.
 */
export interface DesktopLinuxUpdaterDeps {
  app: Pick<PlatformApp, "getVersion" | "isPackaged">;
  /** The client's arguments, reused for the restart. */
  argv: readonly string[];
  /**
   * Without it, failures are still logged and published.
   */
  captureException?: CrashReporter["captureException"];
  env?: NodeJS.ProcessEnv;
  feedUrl?: string;
  relaunch?: typeof relaunchAppImageAfterExit;
  resourcesPath?: string;
}

/** An AppImage updates itself. A client from a deb or rpm package only shows the command that updates it. */
export function createDesktopLinuxUpdater(deps: DesktopLinuxUpdaterDeps): DesktopUpdater {
  const { app, env = process.env, feedUrl = buildSettings.updateFeedUrl, resourcesPath = process.resourcesPath } = deps;
  const appImagePath = findOwnAppImage(env, resourcesPath);
  const installKind = resolveLinuxInstallKind({ env, isPackaged: app.isPackaged, resourcesPath });
  const systemUpdateCommand = resolveSystemUpdateCommand(installKind);
  // Both results come from the same lookup, so an "appimage" kind implies a path; the second
  // condition lets TypeScript treat it as a string from here on.
  if (installKind !== "appimage" || !appImagePath) {
    return createUnavailableDesktopUpdater({ ...UNAVAILABLE_UPDATER_STATE, systemUpdateCommand });
  }
  const selfUpdater = createAppImageSelfUpdater({ appImagePath, currentVersion: app.getVersion(), feedUrl });
  return createAppImageUpdater({ ...deps, appImagePath, selfUpdater });
}

function createAppImageUpdater({
  app,
  appImagePath,
  argv,
  captureException,
  relaunch = relaunchAppImageAfterExit,
  selfUpdater,
}: DesktopLinuxUpdaterDeps & { appImagePath: string; selfUpdater: AppImageSelfUpdater }): DesktopUpdater {
  // Only these fields reach the log; "installKind" is added as a constant, since the state doesn't
  // hold it.
  const { getState, publish, subscribe } = createUpdaterState(({ checkedAtMs, message, phase, updateVersion }) => {
    return { checkedAtMs, installKind: "appimage", message, phase, updateVersion };
  });
  // Not null exactly while the regular checks are running.
  let timer: NodeJS.Timeout | null = null;
  // Decides at quit whether the app starts again, not whether the update is installed: a ready
  // update is installed either way.
  let installOnQuitRequested = false;
  let isPrepared = false;

  return {
    checkNow() {
      // The promise can be dropped because `check` handles its own failures. Its first part runs
      // synchronously, so the phase logged next is already "checking" if a new check has begun.
      void check({ isManual: true });
      console.info(LOG_TAG, "desktop updater check requested", { phase: getState().phase });
      return true;
    },
    getState,
    handleSystemResume() {},
    handleSystemSuspend() {},
    isAvailable: () => true,
    prepareForQuit,
    requestQuitAndInstall,
    subscribe,
    start() {
      if (timer) return;
      void check({ isManual: false });
      // `unref` keeps the timer from holding the process open. The interval only adds later
      // checks; the first one has just been made.
      timer = setInterval(() => void check({ isManual: false }), LINUX_UPDATE_CHECK_INTERVAL_MS).unref();
    },
    stop,
  };

  /** Finds and downloads the newest release. Never rejects: a failure becomes the state "error". */
  async function check({ isManual }: { isManual: boolean }): Promise<void> {
    const { phase } = getState();
    // No await lies between this test and the publishing of "checking", so two calls can't both
    // pass. "ready" also ends here: a downloaded update is kept until the quit, even if a newer
    // one appears. After "error" or "idle" a check may run.
    if (phase === "checking" || phase === "downloading" || phase === "ready") return;
    try {
      publish({ message: null, phase: "checking" });
      const release = await selfUpdater.findUpdate();
      if (!release) {
        const message = isManual ? "Orvane is up to date." : null;
        // Clears the version too, since an earlier failed download may have left one in the state.
        publish({ checkedAtMs: Date.now(), message, phase: "idle", updateDisplayVersion: null, updateVersion: null });
        return;
      }
      const { version } = release;
      // Published before the download, so that a failure can still say which version it concerned.
      publish({ message: null, phase: "downloading", updateDisplayVersion: version, updateVersion: version });
      await selfUpdater.download(release);
      publish({ checkedAtMs: Date.now(), message: null, phase: "ready" });
    } catch (error) {
      fail(error);
    }
  }

  function requestQuitAndInstall(): boolean {
    const { phase, updateVersion } = getState();
    if (phase !== "ready") {
      console.warn(LOG_TAG, "desktop updater install rejected", { phase });
      return false;
    }
    installOnQuitRequested = true;
    console.info(LOG_TAG, "desktop updater install requested", { updateVersion });
    return true;
  }

  function prepareForQuit(): void {
    if (isPrepared) return;
    // Set before the work begins, so a repeated call can't install or relaunch twice.
    isPrepared = true;
    stop();
    // A download that is still running at this point is not installed.
    if (getState().phase !== "ready") {
      console.info(LOG_TAG, "desktop updater prepareForQuit skipped");
      return;
    }
    const installed = install();
    console.info(LOG_TAG, "desktop updater install handoff", {
      installed,
      installedPath: appImagePath,
      relaunch: installOnQuitRequested,
    });
    // Relaunching comes after the installation, so the file that starts is the new one; a failed
    // installation starts nothing. `slice(1)` drops the program's own path: ["/tmp/.mount/orvane",
    // "--no-sandbox"] becomes ["--no-sandbox"].
    if (installed && installOnQuitRequested) relaunch({ appImagePath, args: argv.slice(1) });
  }

  // Turns an exception into false, so a failed installation can't interrupt the quit.
  function install(): boolean {
    try {
      return selfUpdater.install({ isWanted: installOnQuitRequested });
    } catch (error) {
      fail(error);
      return false;
    }
  }

  function stop(): void {
    if (timer) clearInterval(timer);
    timer = null;
  }

  function fail(error: unknown): void {
    // Read before "error" is published, so the log and the report name the phase in which it
    // failed, such as "downloading".
    const { phase, updateVersion } = getState();
    const message = errorMessage(error);
    // Anything can be thrown, even null, hence the guarded access; a missing code is reported as
    // "unknown".
    const code = (error as { code?: unknown } | null)?.code ?? null;
    console.warn(LOG_TAG, "desktop updater error", { code, error: message, phase });
    captureException?.(error instanceof Error ? error : new Error(message), {
      fingerprint: ["desktop-updater", "appimage", String(code ?? "unknown")],
      tags: { desktop_sentry_source: "desktop_updater", desktop_updater_stage: "appimage" },
      extra: { installedVersion: app.getVersion(), phase, updateVersion },
    });
    publish({ checkedAtMs: Date.now(), message, phase: "error" });
  }
}

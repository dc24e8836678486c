import { join } from "node:path";
import { describeError } from "@orvane/forgebay-core/describe-error";
import type { DesktopMainSentryController } from "../foundation/crash-reporting.ts";
import { LOG_TAG } from "../foundation/log-tag.ts";
import { installDesktopMainLogCapture, resolveDesktopMainLogPath } from "../foundation/main-log.ts";
import { startDesktopMainThreadStallMonitor } from "../foundation/stall-monitor.ts";
import { omitLaunchUrls } from "../launch-urls/launch-url-rules.ts";
import { createProtocolUrlQueue } from "../launch-urls/protocol-url-queue.ts";
import type { Platform } from "../platform/platform.ts";
import { createPlatformDesktopUpdater } from "../updates/create-platform-desktop-updater.ts";
import { bootstrapDesktopMain } from "./bootstrap-desktop-main.ts";
import { showStartFailure } from "./show-start-failure.ts";

/**
 * The first code of the process. Starts the client, unless another instance runs already or somebody wants to debug an
 * installed build.
 */
export function startDesktop(platform: Platform): void {
  const { app } = platform;
  const { isPackaged } = app;
  const appDir = app.getAppPath();

  if (isPackaged && requestsRemoteDebugging(app)) {
    console.error(LOG_TAG, "remote debugging is not available in installed builds");
    app.exit(1);
    return;
  }
  if (!app.requestSingleInstanceLock({ argv: process.argv })) {
    app.quit();
    app.exit(0);
    return;
  }
  const protocolUrls = createProtocolUrlQueue(app);

  const log = installDesktopMainLogCapture({ logPath: resolveDesktopMainLogPath({ isPackaged }) });
  const stallMonitor = startDesktopMainThreadStallMonitor({
    getContext: () => ({ isPackaged, pid: process.pid }),
    powerMonitor: platform.powerMonitor,
  });
  console.info(LOG_TAG, "main log capture ready", { isPackaged, logPath: log.logPath, pid: process.pid });

  // With crash reports on, nothing else would show the error: they replace Electron's own error box.
  process.on("uncaughtExceptionMonitor", (error) => {
    console.error(LOG_TAG, "uncaught error", { error: describeError(error) });
  });

  let crashReports: DesktopMainSentryController | null = null;
  const flushCrashReports = () => crashReports?.flush() ?? Promise.resolve(true);
  // Starts to flush early: a flush that only starts at the quit event is usually cut off by the process's end.
  app.on("before-quit", () => void flushCrashReports());
  app.once("quit", () => {
    stallMonitor.stop();
    void flushCrashReports();
  });

  buildDesktop().catch(endFailedStart);

  async function buildDesktop(): Promise<void> {
    const desktopUpdater = createPlatformDesktopUpdater({
      app,
      argv: omitLaunchUrls(process.argv),
      captureException: (...report) => crashReports?.captureException(...report) ?? null,
    });
    await bootstrapDesktopMain({
      appDir,
      desktopUpdater,
      onCrashReporting(controller) {
        crashReports = controller;
      },
      platform,
      protocolUrls,
      srcDir: join(appDir, "src"),
    });
  }

  /** Ends the process. Without a window, it would still hold the single-instance lock and block every later start. */
  async function endFailedStart(error: unknown): Promise<void> {
    stallMonitor.stop();
    crashReports?.captureException(error, { tags: { desktop_sentry_source: "desktop_main_uncaught_bootstrap" } });
    console.error(LOG_TAG, "start failed", { error: describeError(error) });
    await Promise.all([flushCrashReports(), log.drain()]);
    if (isPackaged) await showStartFailure({ app, dialog: platform.dialog, error });
    app.exit(1);
  }
}

/** Only the client's own command line counts: the stand-in for Electron needs remote debugging to drive its pages. */
function requestsRemoteDebugging(app: Platform["app"]): boolean {
  return ["remote-debugging-port", "remote-debugging-pipe"].some((name) => app.commandLine.hasSwitch(name));
}

import { join } from "node:path";
import { LOG_TAG } from "../foundation/log-tag.ts";
import { installDesktopMainLogCapture, resolveDesktopMainLogPath } from "../foundation/main-log.ts";
import { startDesktopMainThreadStallMonitor } from "../foundation/stall-monitor.ts";
import type { Platform } from "../platform/platform.ts";
import { createPlatformDesktopUpdater } from "../updates/create-platform-desktop-updater.ts";
import { bootstrapDesktopMain } from "./bootstrap-desktop-main.ts";
import { createProtocolUrlQueue } from "./protocol-url-queue.ts";

/** The first code of the process: refuses what must not run, then builds the rest under guard. */
export function startDesktop(platform: Platform): void {
  const { app } = platform;
  const { isPackaged } = app;
  const appDir = app.getAppPath();

  if (isPackaged && requestsRemoteDebugging(app)) {
    console.error(LOG_TAG, "remote debugging is not available in installed builds");
    app.exit(1);
    return;
  }
  if (!app.requestSingleInstanceLock()) {
    app.quit();
    app.exit(0);
    return;
  }
  const protocolUrls = createProtocolUrlQueue(app);

  const { logPath } = installDesktopMainLogCapture({ logPath: resolveDesktopMainLogPath({ isPackaged }) });
  const stallMonitor = startDesktopMainThreadStallMonitor({ getContext: () => ({ isPackaged, pid: process.pid }) });
  console.info(LOG_TAG, "main log capture ready", { isPackaged, logPath, pid: process.pid });
  app.once("quit", () => stallMonitor.stop());

  const desktopUpdater = createPlatformDesktopUpdater();
  bootstrapDesktopMain({ appDir, desktopUpdater, platform, protocolUrls, srcDir: join(appDir, "src") }).catch(
    (error: unknown) => {
      stallMonitor.stop();
      console.error(LOG_TAG, "start failed", error);
      // A living process without a window would hold the single-instance lock and silence every later start.
      app.exit(1);
    },
  );
}

/** Looks at the client's own command line: a shell may drive its pages that way for itself. */
function requestsRemoteDebugging(app: Platform["app"]): boolean {
  return ["remote-debugging-port", "remote-debugging-pipe"].some((name) => app.commandLine.hasSwitch(name));
}

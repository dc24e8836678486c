/*
 * Runs the start in a fixed order: environment, crash reports, updater, then the runtime with its
 * window. A failure in one of these steps ends in the same catch, which reports it if it can and
 * passes it to the recovery. The updater comes before the runtime because the recovery relies on
 * it to find a build that works.
 */
import { resolveDesktopAppIconPath, resolveDesktopDockIconPath } from "../foundation/app-assets.ts";
import { resolveDesktopAppName } from "../foundation/app-identity.ts";
import { type DesktopMainSentryController, initDesktopMainSentry } from "../foundation/crash-reporting.ts";
import { loadDesktopControlPlaneEnv } from "../foundation/development-environment.ts";
import { applyDesktopCdpConfig } from "../foundation/remote-debugging.ts";
import { resolveDesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import type { ProtocolUrlQueue } from "../launch-urls/protocol-url-queue.ts";
import type { Platform } from "../platform/platform.ts";
import type { DesktopUpdater } from "../updates/desktop-updater.ts";
import { recoverDesktopStartupFailure } from "./recover-desktop-startup-failure.ts";

export interface BootstrapDeps {
  appDir: string;
  desktopUpdater: DesktopUpdater;
  /**
   * Called before the updater and the runtime start, so that the caller can already report and
   * flush if one of them fails.
   */
  onCrashReporting(controller: DesktopMainSentryController): void;
  platform: Platform;
  protocolUrls: ProtocolUrlQueue;
  srcDir: string;
}

/** Builds the runtime and opens the main window. Rejects only if start-up recovery couldn't handle a failure. */
export async function bootstrapDesktopMain(deps: BootstrapDeps): Promise<void> {
  const { desktopUpdater, platform } = deps;
  const { app, dialog } = platform;
  // Still null in the catch if the environment or the crash reporting itself failed. Such an error
  // goes unreported here, but the recovery still gets it.
  let crashReports: DesktopMainSentryController | null = null;
  try {
    loadDesktopControlPlaneEnv({ appDir: deps.appDir, isPackaged: app.isPackaged });
    crashReports = await initDesktopMainSentry({ app });
    deps.onCrashReporting(crashReports);
    desktopUpdater.start();
    await startRuntime(deps, crashReports);
  } catch (error) {
    crashReports?.captureException(error, { tags: { desktop_sentry_source: "desktop_main_bootstrap" } });
    // True means that the recovery has already asked the app to quit, so the error ends here. With
    // false, as in an unpackaged client, the error goes on to the caller, which logs it and exits
    // with code 1.
    if (!(await recoverDesktopStartupFailure({ app, desktopUpdater, dialog, error }))) throw error;
  }
}

async function startRuntime(
  { desktopUpdater, platform, protocolUrls, srcDir }: BootstrapDeps,
  crashReports: DesktopMainSentryController,
): Promise<void> {
  const { app } = platform;
  const { isPackaged } = app;
  applyDesktopCdpConfig({ app });
  app.setName(resolveDesktopAppName({ isPackaged }));
  // Loaded only now, so that the updater already runs if the runtime can't even be loaded.
  const { initializeDesktopMainRuntime } = await import("../main-runtime/initialize-desktop-main-runtime.ts");
  await initializeDesktopMainRuntime({
    appIconPath: resolveDesktopAppIconPath({ srcDir, isPackaged }),
    crashReports,
    desktopUpdater,
    dockIconPath: resolveDesktopDockIconPath({ srcDir, isPackaged, platform: process.platform }),
    platform,
    protocolUrls,
    runtimeProfile: resolveDesktopRuntimeProfile({ isPackaged }),
    srcDir,
  });
}

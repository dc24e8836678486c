import { findOwnAppImage } from "../foundation/find-own-app-image.ts";
import { omitLaunchUrls } from "../launch-urls/launch-url-rules.ts";
import { createQuitSequence, type QuitSequenceDeps } from "../lifecycle/quit-sequence.ts";
import { createAppRestart } from "../lifecycle/request-app-restart.ts";
import { createSystemEvents, type SystemEventsDeps } from "../lifecycle/system-events.ts";
import { createUserActivityRuntime } from "../lifecycle/user-activity.ts";
import type { Platform } from "../platform/platform.ts";
import type { DesktopUpdater } from "../updates/desktop-updater.ts";
import { relaunchAppImageAfterExit } from "../updates/relaunch-appimage-after-exit.ts";
import type { WindowAccess } from "../windows/window-access.ts";
import type { RuntimePart } from "./runtime-parts.ts";

export interface LifecycleDeps extends WindowAccess, Pick<QuitSequenceDeps, "cleanUpSteps" | "getConnectionState"> {
  argv: readonly string[];
  desktopUpdater: DesktopUpdater;
  env: NodeJS.ProcessEnv;
  launchUrls: SystemEventsDeps["launchUrls"];
  platform: Pick<Platform, "app" | "powerMonitor">;
}

/** Quits and restarts the client, and follows the computer's sleep and whether the user is active. */
export function createLifecycle(deps: LifecycleDeps) {
  const { argv, desktopUpdater: updater, env, sendMainWindowEvent } = deps;
  const { app, powerMonitor } = deps.platform;
  const quit = createQuitSequence({ ...deps, app });
  const appImagePath = findOwnAppImage(env);
  const requestAppRestart = createAppRestart({
    app,
    appImagePath,
    argv: omitLaunchUrls(argv),
    quit,
    relaunchAppImageAfterExit,
    updater,
  });
  const systemEvents = createSystemEvents({ ...deps, isQuitting: quit.isQuitting, updater });
  const { handleDesktopSystemResume, handleDesktopSystemSuspend } = systemEvents;
  const userActivity = createUserActivityRuntime({ powerMonitor, sendMainWindowEvent });

  return {
    quit,
    requestAppRestart,
    systemEvents,
    stopFollowingSystem,
    part: {
      bridge: {
        lifecycle: {
          handleDesktopSystemResume,
          handleDesktopSystemSuspend,
          requestAppQuit: quit.requestAppQuit,
          requestAppRestart,
        },
        userActivity: { getUserActivityState: userActivity.getState },
      },
      whenReady: { "systemEvents.follow": followSystem },
    } satisfies RuntimePart,
  };

  function followSystem(): void {
    powerMonitor.on("suspend", handleDesktopSystemSuspend);
    powerMonitor.on("resume", handleDesktopSystemResume);
    userActivity.start();
  }

  function stopFollowingSystem(): void {
    powerMonitor.removeListener("suspend", handleDesktopSystemSuspend);
    powerMonitor.removeListener("resume", handleDesktopSystemResume);
    userActivity.stop();
  }
}

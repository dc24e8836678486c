/*
 * Connects the updater's state changes to the menu, the windows and the dialogs, and gives pages a
 * state that also says whether local work is running. The subscription is made at once, while
 * starting the updater and broadcasting its state wait until the platform is ready.
 */
import type { PageUpdaterState } from "../bridge/contract/updater.ts";
import type { Platform } from "../platform/platform.ts";
import type { DesktopUpdater } from "../updates/desktop-updater.ts";
import { createUpdaterStateSubscriber } from "../updates/updater-state-subscriber.ts";
import type { WindowAccess } from "../windows/window-access.ts";
import type { RuntimePart } from "./runtime-parts.ts";

export interface UpdatesDeps extends Pick<WindowAccess, "getMainWindow" | "getWindowRuntime"> {
  desktopUpdater: DesktopUpdater;
  /** While this is true, updates can't be installed, and pages show that. */
  hasActiveLocalWork(): boolean;
  platform: Pick<Platform, "app" | "dialog">;
  rebuildApplicationMenu(): void;
}

/** Connects the updater, which exists before the runtime is built, to the menu, the pages and the user. */
export function createUpdates(deps: UpdatesDeps) {
  const { desktopUpdater, getMainWindow, getWindowRuntime, hasActiveLocalWork, rebuildApplicationMenu } = deps;
  const { app, dialog } = deps.platform;
  // Finds the window runtime at each broadcast, so this can be set up before the windows are
  // built.
  const broadcastDesktopUpdaterState = () => getWindowRuntime().broadcastDesktopUpdaterState();
  // Both parts are read at each call, so the flag is as current as the updater's state. It stands
  // after the spread and would win over a field of the same name.
  const getRendererDesktopUpdaterState = (): PageUpdaterState => ({
    ...desktopUpdater.getState(),
    localSetupWorkActive: hasActiveLocalWork(),
  });
  // Subscribes before the ready step starts the updater, so changes that the start brings aren't
  // missed.
  desktopUpdater.subscribe(
    createUpdaterStateSubscriber({ app, broadcastDesktopUpdaterState, dialog, getMainWindow, rebuildApplicationMenu }),
  );
  return {
    getRendererDesktopUpdaterState,
    part: {
      bridge: { updater: { ...desktopUpdater, getRendererDesktopUpdaterState } },
      whenReady: {
        "updater.start": desktopUpdater.start,
        "updater.broadcastState": broadcastDesktopUpdaterState,
      },
      atQuit: { "desktop-updater.prepareForQuit": desktopUpdater.prepareForQuit },
    } satisfies RuntimePart,
  };
}

import { createApplicationMenu } from "../menus/application-menu.ts";
import { createSelectedAlias } from "../menus/selected-alias.ts";
import type { Platform } from "../platform/platform.ts";
import type { DesktopUpdater } from "../updates/desktop-updater.ts";
import type { SendMainWindowEvent } from "./bridge/contract/main-window-events.ts";
import { createDebugOptions } from "./debug-options.ts";
import type { MainWindowServices } from "./main-window-services.ts";
import { createNotificationRuntime } from "./notifications.ts";
import type { QuitSequence } from "./quit/quit-sequence.ts";
import type { SettingsRuntime } from "./settings-runtime.ts";
import { createUnreadBadge } from "./unread-badge.ts";
import { createUserActivityRuntime } from "./user-activity.ts";
import type { WindowRuntime } from "./windows/window-runtime.ts";

export interface DesktopSurfacesDeps {
  getWindowRuntime(): WindowRuntime;
  mainWindowServices: MainWindowServices;
  platform: Platform;
  quit: QuitSequence;
  settings: Pick<SettingsRuntime, "buildDesktopSettingsState">;
  updater: DesktopUpdater;
}

/** Where the client meets the user outside its windows: menu, notifications, badge, and whether anybody is there. */
export function createDesktopSurfaces(deps: DesktopSurfacesDeps) {
  const { getWindowRuntime, mainWindowServices, platform, quit, settings, updater } = deps;
  const { app, Menu, powerMonitor, webContents } = platform;
  const sendMainWindowEvent: SendMainWindowEvent = (...event) => getWindowRuntime().sendMainWindowEvent(...event);
  const notificationSettings = () => settings.buildDesktopSettingsState().settings.app.notifications;

  const unreadBadge = createUnreadBadge({
    app,
    isUnreadBadgeEnabled: () => notificationSettings().unreadBadge,
    platform: process.platform,
  });
  const notifications = createNotificationRuntime({
    isSoundEnabled: () => notificationSettings().playSound,
    Notification: platform.Notification,
    requestMainWindowEvent: (...event) => getWindowRuntime().requestMainWindowEvent(...event),
  });
  const userActivity = createUserActivityRuntime({ powerMonitor, sendMainWindowEvent });
  const refreshApplicationMenu = () => applicationMenu.refreshApplicationMenu();
  const selectedAlias = createSelectedAlias({ onChange: refreshApplicationMenu });
  const debugOptions = createDebugOptions({ refreshApplicationMenu, sendMainWindowEvent });
  const applicationMenu = createApplicationMenu({
    app,
    debugOptions,
    getSelectedAlias: selectedAlias.getSelectedAlias,
    getWindowRuntime,
    mainWindowServices,
    Menu,
    quit,
    updater,
    webContents,
  });
  return { applicationMenu, debugOptions, notifications, selectedAlias, unreadBadge, userActivity };
}

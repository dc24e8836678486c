import type { Platform } from "../platform/platform.ts";
import type { DesktopUpdater } from "../updates/desktop-updater.ts";
import { createDebugOptions } from "./debug-options.ts";
import type { QuitSequence } from "./lifecycle/quit-sequence.ts";
import type { MainWindowServices } from "./main-window-services.ts";
import { createApplicationMenu } from "./menus/application-menu.ts";
import type { ApplicationMenuActionDeps } from "./menus/application-menu-actions.ts";
import { createSelectedAlias } from "./menus/selected-alias.ts";
import { createNotificationRuntime } from "./notifications.ts";
import type { SettingsRuntime } from "./settings-runtime.ts";
import { createUnreadBadge } from "./unread-badge.ts";
import type { WindowAccess } from "./window-access.ts";

export interface DesktopSurfacesDeps
  extends Pick<WindowAccess, "getWindowRuntime" | "sendMainWindowEvent">,
    Pick<ApplicationMenuActionDeps, "embeddedIde"> {
  closeCodexTerminals(): Promise<unknown>;
  desktopUpdater: DesktopUpdater;
  mainWindowServices: MainWindowServices;
  onSelectedAliasChange(alias: string | null): void;
  platform: Platform;
  quit: QuitSequence;
  settings: Pick<SettingsRuntime, "buildDesktopSettingsState">;
}

/** Where the client meets the user outside its windows: menu, notifications and badge. */
export function createDesktopSurfaces(deps: DesktopSurfacesDeps) {
  const { desktopUpdater, getWindowRuntime, mainWindowServices, onSelectedAliasChange, platform, quit } = deps;
  const { closeCodexTerminals, embeddedIde, sendMainWindowEvent, settings } = deps;
  const { app, Menu, webContents } = platform;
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
  const refreshApplicationMenu = () => applicationMenu.refreshApplicationMenu();
  const selectedAlias = createSelectedAlias({
    onChange(alias) {
      onSelectedAliasChange(alias);
      refreshApplicationMenu();
    },
  });
  const debugOptions = createDebugOptions({ refreshApplicationMenu, sendMainWindowEvent });
  const applicationMenu = createApplicationMenu({
    app,
    closeCodexTerminals,
    debugOptions,
    embeddedIde,
    getSelectedAlias: selectedAlias.getSelectedAlias,
    getWindowRuntime,
    mainWindowServices,
    Menu,
    quit,
    updater: desktopUpdater,
    webContents,
  });

  return {
    applicationMenu,
    selectedAlias,
    unreadBadge,
    part: {
      bridge: {
        applicationMenu,
        debugOptions,
        notifications,
        unreadBadge,
      },
      whenReady: {
        "unreadBadge.apply": unreadBadge.applyDesktopUnreadThreadBadge,
        "applicationMenu.build": applicationMenu.buildApplicationMenu,
      },
      atQuit: { "notificationRuntime.clearThreadReadyNotifications": notifications.clearThreadReadyNotifications },
    },
  };
}

import type { QuitSequence } from "../lifecycle/quit-sequence.ts";
import type { Platform } from "../platform/platform.ts";
import type { SettingsRuntime } from "../settings/settings-runtime.ts";
import { createApplicationMenu } from "../surfaces/application-menu.ts";
import type { ApplicationMenuActionDeps } from "../surfaces/application-menu-actions.ts";
import { createDebugOptions } from "../surfaces/debug-options.ts";
import { createNotificationRuntime } from "../surfaces/notifications.ts";
import { createSelectedAlias } from "../surfaces/selected-alias.ts";
import { createUnreadBadge } from "../surfaces/unread-badge.ts";
import type { DesktopUpdater } from "../updates/desktop-updater.ts";
import type { MainWindowServices } from "../windows/main-window-services.ts";
import type { WindowAccess } from "../windows/window-access.ts";
import type { RuntimePart } from "./runtime-parts.ts";

export interface DesktopSurfacesDeps
  extends Pick<WindowAccess, "getWindowRuntime" | "sendMainWindowEvent">,
    Pick<ApplicationMenuActionDeps, "embeddedIde"> {
  closeCodexTerminals(): Promise<unknown>;
  desktopUpdater: DesktopUpdater;
  forgetSession(): Promise<void>;
  mainWindowServices: MainWindowServices;
  onSelectedAliasChange(alias: string | null): void;
  platform: Platform;
  quit: QuitSequence;
  settings: Pick<SettingsRuntime, "buildDesktopSettingsState">;
}

/** Where the client meets the user outside its windows: menu, notifications and badge. */
export function createDesktopSurfaces(deps: DesktopSurfacesDeps) {
  const { desktopUpdater, getWindowRuntime, mainWindowServices, onSelectedAliasChange, platform, quit } = deps;
  const { closeCodexTerminals, embeddedIde, forgetSession, sendMainWindowEvent, settings } = deps;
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
    forgetSession,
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
      bridge: { applicationMenu, debugOptions, notifications, selectedAlias, unreadBadge },
      whenReady: {
        "unreadBadge.apply": unreadBadge.applyDesktopUnreadThreadBadge,
        "applicationMenu.build": applicationMenu.buildApplicationMenu,
      },
      atQuit: { "notificationRuntime.clearThreadReadyNotifications": notifications.clearThreadReadyNotifications },
      onAccountChange: notifications.clearThreadReadyNotifications,
    } satisfies RuntimePart,
  };
}

/*
 * Gathers the interfaces of the neighbouring modules into one object with Electron's own names.
 * Code that takes its parts from here, as `createPromptWindow` does with `BrowserWindow`, depends
 * on these types and not on Electron itself, so a substitute needs to provide no more than they
 * declare.
 */
import type { PlatformApp } from "./app.ts";
import type { PlatformDialog } from "./dialog.ts";
import type { PlatformClipboard, PlatformNativeImageFactory } from "./images.ts";
import type { PlatformMenuClass, PlatformNotificationClass, PlatformTrayClass } from "./menus.ts";
import type { PlatformNet } from "./net.ts";
import type { PlatformSessions } from "./session.ts";
import type {
  PlatformNativeTheme,
  PlatformPowerMonitor,
  PlatformPowerSaveBlocker,
  PlatformSafeStorage,
  PlatformScreen,
  PlatformShell,
  PlatformSystemPreferences,
  PlatformUtilityProcess,
} from "./system.ts";
import type { PlatformIpcScope, PlatformWebContentsRegistry } from "./web-contents.ts";
import type { PlatformViewClass, PlatformWindowClass } from "./windows.ts";

/** Everything of Electron's main process that the client uses. */
export interface Platform {
  readonly app: PlatformApp;
  /**
   * A class to construct, like `WebContentsView`, `Notification` and `Tray`, whereas the members
   * in lower case are ready objects.
   */
  readonly BrowserWindow: PlatformWindowClass;
  readonly WebContentsView: PlatformViewClass;
  readonly clipboard: PlatformClipboard;
  readonly dialog: PlatformDialog;
  readonly ipcMain: PlatformIpcScope;
  /**
   * Declared without a constructor: menus come from `buildFromTemplate`.
   */
  readonly Menu: PlatformMenuClass;
  readonly nativeImage: PlatformNativeImageFactory;
  readonly nativeTheme: PlatformNativeTheme;
  readonly net: PlatformNet;
  readonly Notification: PlatformNotificationClass;
  readonly powerMonitor: PlatformPowerMonitor;
  readonly powerSaveBlocker: PlatformPowerSaveBlocker;
  readonly safeStorage: PlatformSafeStorage;
  /**
   * Electron allows its use only after the app is ready.
   */
  readonly screen: PlatformScreen;
  readonly session: PlatformSessions;
  readonly shell: PlatformShell;
  readonly systemPreferences: PlatformSystemPreferences;
  readonly Tray: PlatformTrayClass;
  readonly utilityProcess: PlatformUtilityProcess;
  readonly webContents: PlatformWebContentsRegistry;
}

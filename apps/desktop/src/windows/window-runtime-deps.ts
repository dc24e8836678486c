import type { PageUpdaterState } from "../bridge/contract/updater.ts";
import type { PlatformApp } from "../platform/app.ts";
import type { PlatformDialog } from "../platform/dialog.ts";
import type { PlatformNet } from "../platform/net.ts";
import type { PlatformViewClass, PlatformWindow, PlatformWindowClass } from "../platform/windows.ts";
import type { DesktopSettingsState } from "../settings/settings-state.ts";
import type { NavigationPathResolver } from "./main-window-navigation.ts";
import type { MainWindowStateStore } from "./window-state-store.ts";

export interface WindowRuntimeDeps {
  app: Pick<PlatformApp, "dock" | "isPackaged">;
  BrowserWindow: PlatformWindowClass;
  dialog: Pick<PlatformDialog, "showMessageBox">;
  WebContentsView: PlatformViewClass;
  platform?: NodeJS.Platform;
  isDevToolsEnabled?: boolean;

  windowTitle: string;
  mainWindowIconPath: string | null;
  mainWindowBootHtmlPath: string;
  mainWindowBridgeScriptPath: string;
  mainWindowNavigationOverlayBridgeScriptPath: string;
  mainWindowStateStore: MainWindowStateStore;
  findBarHtmlPath: string;
  findBarBridgeScriptPath: string;
  settingsWindowHtmlPath: string;
  settingsWindowBridgeScriptPath: string;

  /** Call it for each use: the settings, or a link that opens the client, can change the address. */
  resolveStartUrl(): string;
  buildDesktopSettingsState(): DesktopSettingsState;
  /** Resolves when every change of the settings that was asked for is on disk. */
  whenSettingsSaved(): Promise<unknown>;
  getDesktopUpdaterState(): PageUpdaterState;

  /** A request on the pages' own network stack. */
  mainWindowProbeRequest: PlatformNet["request"];

  /** Whether an address is the web application's, and not that of another site in its window. */
  isAllowedAppUrl(url: string): boolean;
  openValidatedExternalUrl(url: string, source: string): void;
  resolveMainWindowHandoffNavigationPath: NavigationPathResolver;
  resolveMainWindowInternalNavigationPath: NavigationPathResolver;
  shouldAllowMainWindowNavigation(navigation: { currentUrl: string; targetUrl: string }): boolean;
  onMainWindowUrlChange(url: string): void;
  onMainWindowCreated?(window: PlatformWindow): void;

  isQuitting(): boolean;
  /** Has to quit again: the window refused to close until its page had saved, and that canceled the quit. */
  onMainWindowDestroyedWhileQuitting(): void;
}

import type { PlatformWindow, PlatformWindowClass, WindowOptions } from "../platform/windows.ts";
import { SANDBOXED_PAGE } from "../security/sandboxed-page.ts";
import { MAIN_WINDOW_MIN_HEIGHT } from "./fit-window-bounds.ts";
import { resolveMainWindowChromeOptions } from "./window-chrome.ts";
import type { MainWindowStateStore } from "./window-state-store.ts";

/** Opens the main window where the user left it, still empty. */
export function openNativeMainWindow({
  backgroundColor,
  BrowserWindow,
  mainWindowBridgeScriptPath,
  mainWindowIconPath,
  mainWindowStateStore,
  platform,
  windowTitle,
}: {
  backgroundColor: string;
  BrowserWindow: PlatformWindowClass;
  mainWindowBridgeScriptPath: string;
  mainWindowIconPath: string | null;
  mainWindowStateStore: MainWindowStateStore;
  platform: NodeJS.Platform;
  windowTitle: string;
}): PlatformWindow {
  const chrome = resolveMainWindowChromeOptions(platform, 1);
  const initialState = mainWindowStateStore.load();
  const options: WindowOptions = {
    ...initialState.bounds,
    // Allows for a window that was fitted to a small screen, and is lower than the usual minimum.
    minHeight: Math.min(MAIN_WINDOW_MIN_HEIGHT, initialState.bounds.height),
    autoHideMenuBar: true,
    backgroundColor,
    title: windowTitle,
    ...(chrome.trafficLightPosition && {
      titleBarStyle: chrome.titleBarStyle,
      trafficLightPosition: chrome.trafficLightPosition,
    }),
    ...(mainWindowIconPath && { icon: mainWindowIconPath }),
    webPreferences: { ...SANDBOXED_PAGE, preload: mainWindowBridgeScriptPath },
  };
  const window = new BrowserWindow(options);
  // Listens before all others, so that a close request saves the window's bounds even if another listener refuses it.
  mainWindowStateStore.manage(window, initialState);
  if (chrome.forceWindowButtonVisibility) window.setWindowButtonVisibility(true);
  return window;
}

import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { SettingsWindowEvent } from "../bridge/contract/main-window-events.ts";
import { isAbortedLoad } from "../foundation/describe-load-failure.ts";
import type { PlatformWindow, PlatformWindowClass, WindowOptions } from "../platform/windows.ts";
import { guardLocalPage } from "../security/guard-local-page.ts";
import { SANDBOXED_PAGE } from "../security/sandboxed-page.ts";
import type { DesktopSettingsState } from "../settings/settings-state.ts";
import { allowPreventUnload } from "./allow-prevent-unload.ts";
import { keepClosable } from "./keep-closable.ts";
import { LOG_TAG } from "./log-tag.ts";
import { getUsableMainWindow, type MainWindowState } from "./main-window-state.ts";
import { reloadPage } from "./reload-main-window.ts";
import { sendWindowEvent } from "./window-events.ts";
import { isWindowUsable } from "./window-queries.ts";
import { revealWindow } from "./window-reveal.ts";

/** The client's own settings, in a window of their own. There is at most one. */
export interface SettingsWindow {
  ensure(): PlatformWindow;
  /**
   * Closes it as the user would, so that its page hands over the last edit. Resolves when it is gone, or after three
   * seconds.
   */
  close(): Promise<void>;
  /** False if the given window isn't the settings window. */
  reload(window: PlatformWindow | null, options: { ignoreCache?: boolean }): boolean;
  send(...event: SettingsWindowEvent): void;
}

const CLOSE_PATIENCE_MS = 3_000;

export function createSettingsWindow({
  BrowserWindow,
  bridgeScriptPath,
  buildDesktopSettingsState,
  pagePath,
  state,
}: {
  BrowserWindow: PlatformWindowClass;
  bridgeScriptPath: string;
  buildDesktopSettingsState(): DesktopSettingsState;
  pagePath: string;
  state: MainWindowState;
}): SettingsWindow {
  let current: PlatformWindow | null = null;

  return {
    ensure() {
      if (!isWindowUsable(current)) return open();
      revealWindow(current);
      return current;
    },
    async close() {
      if (!isWindowUsable(current)) return;
      const { promise, resolve } = Promise.withResolvers<void>();
      const timeout = setTimeout(resolve, CLOSE_PATIENCE_MS);
      current.once("closed", resolve);
      current.close();
      await promise;
      clearTimeout(timeout);
    },
    reload(window, { ignoreCache = false }) {
      if (!isWindowUsable(current) || window !== current) return false;
      if (!reloadPage(current, ignoreCache)) loadPage(current);
      return true;
    },
    send: (...event) => sendWindowEvent(current, ...event),
  };

  function open(): PlatformWindow {
    const parent = getUsableMainWindow(state);
    const options: WindowOptions = {
      width: 940,
      height: 720,
      minWidth: 860,
      minHeight: 640,
      show: false,
      title: "Desktop app settings",
      ...(parent && { parent }),
      // On macOS, it would otherwise open in a space of its own, and leave a black main window behind when it closes.
      fullscreenable: false,
      autoHideMenuBar: true,
      webPreferences: { ...SANDBOXED_PAGE, preload: bridgeScriptPath },
    };
    const window = new BrowserWindow(options);
    current = window;
    window.once("ready-to-show", () => {
      if (!window.isDestroyed()) window.show();
    });
    window.webContents.on("did-finish-load", () =>
      sendWindowEvent(window, "desktop-settings:changed", buildDesktopSettingsState()),
    );
    guardLocalPage(window.webContents);
    keepClosable(window);
    allowPreventUnload(window, { source: "settings-window" });
    window.on("closed", () => {
      if (current === window) current = null;
    });
    loadPage(window);
    return window;
  }

  function loadPage(window: PlatformWindow): void {
    window.loadFile(pagePath).catch((error: unknown) => {
      // Closed while it was still loading.
      if (isAbortedLoad(error)) return;
      console.warn(LOG_TAG, "failed to load settings page", { error: errorMessage(error) });
    });
  }
}

import type { PlatformWindow } from "../../platform/windows.ts";
import { getUsableMainWindow, type MainWindowState } from "./main-window-state.ts";
import { getWindowUrl, isWindowLoadingMainFrame, isWindowUsable } from "./window-queries.ts";

/** Reaches the document that the window shows at this moment; without a window or a page the event is dropped. */
export function sendWindowEvent(window: PlatformWindow | null, channel: string, ...payload: unknown[]): void {
  if (!isWindowUsable(window)) return;
  try {
    window.webContents.send(channel, ...payload);
  } catch {
    // The page is closing; whatever replaces it gets the state pushed anew.
  }
}

/** Delivers events that the user is waiting for: reveals the main window and holds them until its document has loaded. */
export function createMainWindowRequests({
  isBootPageUrl,
  showMainWindow,
  state,
}: {
  isBootPageUrl(url: string): boolean;
  showMainWindow(): void;
  state: MainWindowState;
}): { requestMainWindowEvent(channel: string, ...payload: unknown[]): void } {
  return { requestMainWindowEvent };

  function requestMainWindowEvent(channel: string, ...payload: unknown[]): void {
    showMainWindow();
    const target = getUsableMainWindow(state);
    if (!target) return;

    const deliver = () => {
      if (!isWindowUsable(target)) return;
      if (isBootPageUrl(getWindowUrl(target))) deliverOnceLoaded();
      else sendWindowEvent(target, channel, ...payload);
    };
    // The page keeps the waits in order and ends them with itself, so there is no queue to look after.
    const deliverOnceLoaded = () => target.webContents.once("did-finish-load", deliver);

    if (isWindowLoadingMainFrame(target)) deliverOnceLoaded();
    else deliver();
  }
}

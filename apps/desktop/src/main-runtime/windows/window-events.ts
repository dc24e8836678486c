import type { PlatformWindow } from "../../platform/windows.ts";
import type {
  MainWindowEvent,
  SendMainWindowEvent,
  SettingsWindowEvent,
} from "../bridge/contract/main-window-events.ts";
import { getUsableMainWindow, type MainWindowState } from "./main-window-state.ts";
import { getWindowUrl, isWindowLoadingMainFrame, isWindowUsable } from "./window-queries.ts";

/** Reaches the document that the window shows at this moment; without a window or a page the event is dropped. */
export function sendWindowEvent(window: PlatformWindow | null, ...event: MainWindowEvent | SettingsWindowEvent): void {
  if (!isWindowUsable(window)) return;
  const [channel, ...payload] = event;
  try {
    window.webContents.send(channel, ...payload);
  } catch {
    // The page is closing; whatever replaces it gets the state pushed anew.
  }
}

export interface MainWindowEvents {
  /** Now or never: for state, which a fresh page is told anyway. */
  sendMainWindowEvent: SendMainWindowEvent;
  /** For what the user waits for: reveals the main window and holds the event until its document has loaded. */
  requestMainWindowEvent: SendMainWindowEvent;
}

export function createMainWindowEvents({
  isAllowedAppUrl,
  isBootPageUrl,
  showMainWindow,
  state,
}: {
  isAllowedAppUrl(url: string): boolean;
  isBootPageUrl(url: string): boolean;
  showMainWindow(): void;
  state: MainWindowState;
}): MainWindowEvents {
  return {
    sendMainWindowEvent: (...event) => tellWebApplication(state.window, ...event),
    requestMainWindowEvent,
  };

  /** A company's sign-in page in the main window has the same bridge in it, but hears nothing of the user's work. */
  function tellWebApplication(window: PlatformWindow | null, ...event: MainWindowEvent): void {
    if (isAllowedAppUrl(getWindowUrl(window))) sendWindowEvent(window, ...event);
  }

  function requestMainWindowEvent(...event: MainWindowEvent): void {
    showMainWindow();
    const target = getUsableMainWindow(state);
    if (!target) return;

    const deliver = () => {
      if (!isWindowUsable(target)) return;
      if (state.showsErrorPage || isBootPageUrl(getWindowUrl(target))) deliverOnceLoaded();
      else tellWebApplication(target, ...event);
    };
    // The page keeps the waits in order and ends them with itself, so there is no queue to look after.
    const deliverOnceLoaded = () => target.webContents.once("did-finish-load", deliver);

    if (isWindowLoadingMainFrame(target)) deliverOnceLoaded();
    else deliver();
  }
}

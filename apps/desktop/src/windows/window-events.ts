import type {
  MainWindowEvent,
  SendMainWindowEvent,
  SettingsWindowEvent,
} from "../bridge/contract/main-window-events.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import { getNextUrl, getUsableMainWindow, type MainWindowState } from "./main-window-state.ts";
import { getDocumentUrl, isWindowLoadingMainFrame, isWindowUsable } from "./window-queries.ts";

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
  /** For what the user waits for: brings the web application up, also in another site's place, and waits for it. */
  requestMainWindowEvent: SendMainWindowEvent;
}

export function createMainWindowEvents({
  isOtherSite,
  openWorkbench,
  showMainWindow,
  showsWebApplication,
  state,
}: {
  isOtherSite(url: string): boolean;
  openWorkbench(): Promise<void>;
  showMainWindow(): void;
  showsWebApplication(): boolean;
  state: MainWindowState;
}): MainWindowEvents {
  return {
    /** A company's sign-in page in the main window has the same bridge in it, but hears nothing of the user's work. */
    sendMainWindowEvent(...event) {
      if (showsWebApplication()) sendWindowEvent(state.window, ...event);
    },
    requestMainWindowEvent,
  };

  function requestMainWindowEvent(...event: MainWindowEvent): void {
    showMainWindow();
    const target = getUsableMainWindow(state);
    if (!target) return;

    const deliver = () => {
      if (!isWindowUsable(target)) return;
      if (showsWebApplication()) sendWindowEvent(target, ...event);
      else deliverOnceLoaded();
    };
    // The page keeps the waits in order and ends them with itself, so there is no queue to look after.
    const deliverOnceLoaded = () => target.webContents.once("did-finish-load", deliver);

    const isAway = isOtherSite(getNextUrl(state) ?? getDocumentUrl(target));
    if (isAway) void openWorkbench();
    if (isAway || isWindowLoadingMainFrame(target)) deliverOnceLoaded();
    else deliver();
  }
}

import type {
  MainWindowEvent,
  SendMainWindowEvent,
  SettingsWindowEvent,
} from "../bridge/contract/main-window-events.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import type { MainWindowState } from "./main-window-state.ts";
import { getNextUrl, isAwaitingPage } from "./page-progress.ts";
import { getDocumentUrl, isWindowUsable } from "./window-queries.ts";

/** Sends an event to the document that the window shows now. Without a window or a page, the event is dropped. */
export function sendWindowEvent(window: PlatformWindow | null, ...event: MainWindowEvent | SettingsWindowEvent): void {
  if (!isWindowUsable(window)) return;
  const [channel, ...payload] = event;
  try {
    window.webContents.send(channel, ...payload);
  } catch {
    // The page is closing; whatever replaces it is sent the state again.
  }
}

export interface MainWindowEvents {
  /** Sends at once or drops the event: for state, which a new page is sent anyway. */
  sendMainWindowEvent: SendMainWindowEvent;
  /** For what the user asked for: shows the web application, even if another site is open, then sends the event. */
  requestMainWindowEvent: SendMainWindowEvent;
  /** Call when a document has loaded, and when the web application has shown itself, which can be earlier. */
  deliverWaitingEvents(): void;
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
    /** A company's sign-in page in this window has the same bridge, but must not get events about the user's work. */
    sendMainWindowEvent(...event) {
      if (showsWebApplication()) sendWindowEvent(state.window, ...event);
    },

    requestMainWindowEvent(...event) {
      showMainWindow();
      state.waitingEvents.push(event);
      if (isOtherSite(getNextUrl(state) ?? getDocumentUrl(state.window))) void openWorkbench();
      if (!isAwaitingPage(state)) deliverWaitingEvents();
    },

    deliverWaitingEvents,
  };

  function deliverWaitingEvents(): void {
    if (!showsWebApplication() || getNextUrl(state) !== null) return;
    for (const event of state.waitingEvents.splice(0)) sendWindowEvent(state.window, ...event);
  }
}

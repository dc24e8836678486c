import type {
  MainWindowEvent,
  SendMainWindowEvent,
  SettingsWindowEvent,
} from "../bridge/contract/main-window-events.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import type { MainWindowState } from "./main-window-state.ts";
import { getNextUrl, isAwaitingPage } from "./page-progress.ts";
import { getDocumentUrl, isWindowUsable } from "./window-queries.ts";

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
  /** Call when a document has loaded, or has shown itself before that. */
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
    /** A company's sign-in page in the main window has the same bridge in it, but hears nothing of the user's work. */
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

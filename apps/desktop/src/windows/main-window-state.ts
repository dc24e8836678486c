import type { MainWindowEvent } from "../bridge/contract/main-window-events.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import type { FindBar } from "./find-bar.ts";
import type { MainWindowNavigationOverlay } from "./navigation-overlay.ts";
import type { PageProgress } from "./page-progress.ts";
import type { NavigationDiagnostic } from "./tracked-navigation.ts";
import { isWindowUsable } from "./window-queries.ts";

/** What the parts of the window runtime share about the current main window. */
export interface MainWindowState extends PageProgress {
  findBar: FindBar | null;
  overlay: MainWindowNavigationOverlay | null;
  /** The web application has shown itself in this window at least once. */
  hasPresented: boolean;
  /** Events for what the user asked for, in order, until the web application is there to receive them. */
  waitingEvents: MainWindowEvent[];
  /** Someone has asked for the window since its last close request. */
  isWantedAgain: boolean;
  /** How the last reload went, until the page has read this. */
  reloadDiagnostic: NavigationDiagnostic | null;
}

export function createMainWindowState(): MainWindowState {
  return {
    window: null,
    findBar: null,
    overlay: null,
    hasPresented: false,
    isPresented: false,
    showsErrorPage: false,
    nextUrl: null,
    waitingEvents: [],
    isWantedAgain: false,
    reloadDiagnostic: null,
  };
}

export function getUsableMainWindow({ window }: MainWindowState): PlatformWindow | null {
  return isWindowUsable(window) ? window : null;
}

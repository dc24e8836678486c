import type { PlatformWindow } from "../platform/windows.ts";
import type { FindBar } from "./find-bar.ts";
import type { MainWindowNavigationOverlay } from "./navigation-overlay.ts";
import type { NavigationDiagnostic } from "./tracked-navigation.ts";
import { isWindowLoadingMainFrame, isWindowUsable } from "./window-queries.ts";

/** What the parts of the window runtime share about the current main window. */
export interface MainWindowState {
  window: PlatformWindow | null;
  findBar: FindBar | null;
  overlay: MainWindowNavigationOverlay | null;
  /** The web application has shown itself in this window at least once. */
  hasPresented: boolean;
  /** The page in place of a document that failed: it finishes loading too, and bears the document's address. */
  showsErrorPage: boolean;
  /** Where the last navigation leads that has brought no document yet. It may have ended without one. */
  nextUrl: string | null;
  /** Someone has asked for the window since it was last to close. */
  isWantedAgain: boolean;
  /** How the last reload went, until the page takes it. */
  reloadDiagnostic: NavigationDiagnostic | null;
}

export function createMainWindowState(): MainWindowState {
  return {
    window: null,
    findBar: null,
    overlay: null,
    hasPresented: false,
    showsErrorPage: false,
    nextUrl: null,
    isWantedAgain: false,
    reloadDiagnostic: null,
  };
}

export function getUsableMainWindow({ window }: MainWindowState): PlatformWindow | null {
  return isWindowUsable(window) ? window : null;
}

/** Where the main window's page is on its way to; null while it stays. */
export function getNextUrl({ window, nextUrl }: MainWindowState): string | null {
  return isWindowLoadingMainFrame(window) ? nextUrl : null;
}

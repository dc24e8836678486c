import type { PlatformWindow } from "../platform/windows.ts";
import { isWindowLoadingMainFrame } from "./window-queries.ts";

/** How far the main window's page has come. */
export interface PageProgress {
  window: PlatformWindow | null;
  /** The web application has shown itself in the document on screen. */
  isPresented: boolean;
  /** The window shows Chromium's error page, which also finishes loading and has the failed document's address. */
  showsErrorPage: boolean;
  /** Target of the last navigation, until its document arrives. Can stay set after an aborted navigation. */
  nextUrl: string | null;
}

/** Where the page is navigating to; null while it stays. */
export function getNextUrl({ window, nextUrl }: PageProgress): string | null {
  return isWindowLoadingMainFrame(window) ? nextUrl : null;
}

/**
 * Whether people still wait for a page. A page that they already use may go on loading for ever, say because a picture
 * never arrives.
 */
export function isAwaitingPage({ isPresented, nextUrl, window }: PageProgress): boolean {
  return isWindowLoadingMainFrame(window) && (!isPresented || nextUrl !== null);
}

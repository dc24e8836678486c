import type { PlatformWindow } from "../platform/windows.ts";
import { isWindowLoadingMainFrame } from "./window-queries.ts";

/** How far the main window's page has come. */
export interface PageProgress {
  window: PlatformWindow | null;
  /** The web application has shown itself in the document on screen. */
  isPresented: boolean;
  /** The page in place of a document that failed: it finishes loading too, and bears the document's address. */
  showsErrorPage: boolean;
  /** Where the last navigation leads that has brought no document yet. It may have ended without one. */
  nextUrl: string | null;
}

/** Where the page is on its way to; null while it stays. */
export function getNextUrl({ window, nextUrl }: PageProgress): string | null {
  return isWindowLoadingMainFrame(window) ? nextUrl : null;
}

/** Whether people still wait for a page. One that they use already may load for ever, say a picture that never arrives. */
export function isAwaitingPage({ isPresented, nextUrl, window }: PageProgress): boolean {
  return isWindowLoadingMainFrame(window) && (!isPresented || nextUrl !== null);
}

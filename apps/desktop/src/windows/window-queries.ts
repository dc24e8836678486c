import type { PlatformWindow } from "../platform/windows.ts";

/** Chromium's error code for an aborted load, mostly one that another load has replaced. */
export const ERR_ABORTED = -3;
export const ERR_TIMED_OUT = -7;

export function isWindowUsable(window: PlatformWindow | null | undefined): window is PlatformWindow {
  return Boolean(window && !window.isDestroyed());
}

/** The URL for an address bar: also the target of a load that the client has just begun. Empty without a page. */
export function getWindowUrl(window: PlatformWindow | null): string {
  return askPage(window, "", (page) => page.getURL());
}

/** The address of the document that receives messages sent to the page. Empty without one. */
export function getDocumentUrl(window: PlatformWindow | null): string {
  return askPage(window, "", (page) => page.mainFrame.url);
}

export function isWindowLoadingMainFrame(window: PlatformWindow | null): boolean {
  return askPage(window, false, (page) => page.isLoadingMainFrame());
}

function askPage<Answer>(
  window: PlatformWindow | null,
  fallback: Answer,
  ask: (page: PlatformWindow["webContents"]) => Answer,
): Answer {
  if (!isWindowUsable(window)) return fallback;
  try {
    return ask(window.webContents);
  } catch {
    // The page can be gone while its window still stands.
    return fallback;
  }
}

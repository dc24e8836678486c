/*
 * Handles a reload request by picking one of two ways: reload the document in place, or hand over
 * to load.begin() for a fresh start. The page's address and state decide, and a reload that throws
 * falls back to the fresh start.
 */
import type { PlatformWindow } from "../platform/windows.ts";
import { describeBlockedDesktopUrl } from "../security/desktop-security.ts";
import { LOG_TAG } from "./log-tag.ts";
import type { MainWindowLoad } from "./main-window-load.ts";
import type { MainWindowState } from "./main-window-state.ts";
import { isAwaitingPage } from "./page-progress.ts";
import { getWindowUrl } from "./window-queries.ts";

export interface ReloadOptions {
  ignoreCache?: boolean;
  source?: string;
}

/** Reloads the page in place, or starts over when there is no finished page to reload. */
export function reloadMainWindow(
  window: PlatformWindow,
  { ignoreCache = false, source = "unknown" }: ReloadOptions,
  { isBootPageUrl, load, state }: { isBootPageUrl(url: string): boolean; load: MainWindowLoad; state: MainWindowState },
): void {
  load.cancelRetry();
  const url = getWindowUrl(window);
  const isBootPage = isBootPageUrl(url);
  const isLoadingMainFrame = isAwaitingPage(state);
  // The error page carries the failed document's address, so the address alone can't reveal it. A
  // presented page that is merely still fetching a picture doesn't count as loading here and is
  // reloaded in place.
  const restartLoad = url === "about:blank" || isBootPage || isLoadingMainFrame || state.showsErrorPage;
  const currentUrl = describeBlockedDesktopUrl(url);
  console.info(LOG_TAG, "main window reload requested", {
    source,
    ignoreCache,
    currentUrl,
    isBootPage,
    isLoadingMainFrame,
    restartLoad,
  });
  // Once nextUrl is set, a second request during this reload finds the page awaited and starts
  // over.
  if (!restartLoad && reloadPage(window, ignoreCache)) state.nextUrl = url;
  else void load.begin();
}

/** Returns false if the page can't be reloaded. */
export function reloadPage({ webContents }: PlatformWindow, ignoreCache: boolean): boolean {
  try {
    if (ignoreCache) webContents.reloadIgnoringCache();
    else webContents.reload();
    return true;
  } catch {
    return false;
  }
}

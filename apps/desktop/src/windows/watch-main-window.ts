import { listenToEach } from "../platform/events.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import { describeBlockedDesktopUrl } from "../security/desktop-security.ts";
import { LOG_TAG } from "./log-tag.ts";
import { buildDesktopWindowActivityState } from "./window-activity.ts";
import { sendWindowEvent } from "./window-events.ts";
import { getWindowUrl } from "./window-queries.ts";

export interface MainWindowObserver {
  isBootPageUrl(url: string): boolean;
  onFocus(): void;
  /** A document is committed, the boot page included. */
  onNavigated(): void;
  /** A document other than the boot page is on its way. */
  onNavigationStarted(): void;
  onPageCrashed(reason: string): void;
  /** The page has stopped loading. */
  onStandstill(): void;
  onUrlChange(url: string): void;
}

/** Follows what happens to the main window and its page, and tells the page about its window. */
export function watchMainWindow(window: PlatformWindow, observer: MainWindowObserver): void {
  const page = window.webContents;
  const reportUrl = (url: string) => {
    if (!observer.isBootPageUrl(url)) observer.onUrlChange(url);
  };

  page.on("did-start-navigation", ({ url, isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument && !observer.isBootPageUrl(url)) observer.onNavigationStarted();
  });
  page.on("did-navigate", (_event, url) => {
    observer.onNavigated();
    reportUrl(url);
  });
  page.on("did-navigate-in-page", (_event, url, isMainFrame) => {
    if (isMainFrame) reportUrl(url);
  });
  page.on("did-stop-loading", observer.onStandstill);
  page.on("render-process-gone", (_event, { reason, exitCode }) => {
    console.error(LOG_TAG, "main window render-process-gone", { reason, exitCode });
    if (reason !== "clean-exit") observer.onPageCrashed(`render process gone: ${reason} (exit ${exitCode})`);
  });

  // Only logs the hang: if it lasts, the health check finds it.
  window.on("unresponsive", () => console.error(LOG_TAG, "main window unresponsive", describeUrl()));
  window.on("responsive", () => console.info(LOG_TAG, "main window responsive", describeUrl()));

  window.on("focus", observer.onFocus);
  listenToEach(window, ["focus", "blur", "show", "hide", "minimize", "restore"], () => {
    sendWindowEvent(window, "desktop-shell:window-activity-changed", buildDesktopWindowActivityState(window));
  });

  function describeUrl() {
    return { url: describeBlockedDesktopUrl(getWindowUrl(window)) };
  }
}

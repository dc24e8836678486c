import type { CancellableNavigation } from "../platform/web-contents.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import { describeBlockedDesktopUrl, isAllowedExternalOpen } from "../security/desktop-security.ts";
import { LOG_TAG } from "./log-tag.ts";
import type { MainWindowLoad } from "./main-window-load.ts";
import type { MainWindowState } from "./main-window-state.ts";
import { isAwaitingPage } from "./page-progress.ts";
import { sendWindowEvent } from "./window-events.ts";
import { getWindowUrl } from "./window-queries.ts";

/** Finds the path inside the web application that a link stands for; null for any other link. */
export type NavigationPathResolver = (url: string, context: { source: string }) => string | null;

export interface MainWindowNavigationDeps {
  isBootPageUrl(url: string): boolean;
  load: Pick<MainWindowLoad, "loadStartUrl" | "refuseStartUrlLoad">;
  /** Throws if the address may not be opened outside the client. */
  openExternalUrl(url: string, source: string): void;
  resolveHandoffPath: NavigationPathResolver;
  resolveInternalPath: NavigationPathResolver;
  resolveStartUrl(): string;
  shouldAllowNavigation(navigation: { currentUrl: string; targetUrl: string }): boolean;
  /** False for the boot page and other sites, which can't route to a path. */
  showsWebApplication(): boolean;
  state: MainWindowState;
}

export interface MainWindowNavigation {
  /** Decides where links, forms, scripts and redirects of the window's page may lead. */
  guard(window: PlatformWindow): void;
  /** Asks the web application to go to one of its own paths. False if it isn't ready: the caller then loads it. */
  requestMainWindowNavigation(path: string): boolean;
}

export function createMainWindowNavigation(deps: MainWindowNavigationDeps): MainWindowNavigation {
  const { isBootPageUrl, load, openExternalUrl, state } = deps;
  return { guard, requestMainWindowNavigation };

  function guard({ webContents }: PlatformWindow): void {
    webContents.setWindowOpenHandler(({ url }) => {
      if (!routeInside(url, deps.resolveInternalPath, "main-window-window-open")) {
        try {
          openExternalUrl(url, "window-open");
        } catch {
          // The opener has refused the address, and logged that.
        }
      }
      return { action: "deny" };
    });

    webContents.on("will-navigate", (navigation) => {
      const verdict = judge(navigation, "main-window-will-navigate");
      if (verdict === "follow") return;
      refuse(navigation);
      if (verdict === "home") openWorkbench(navigation.url, "main-window-will-navigate");
      if (verdict !== "blocked") return;
      if (isAllowedExternalOpen(navigation.url)) openExternalUrl(navigation.url, "will-navigate");
      else warnBlocked("blocked main-window navigation", navigation.url);
    });

    webContents.on("will-redirect", (navigation) => {
      const verdict = judge(navigation, "main-window-will-redirect");
      if (verdict === "follow") return;
      refuse(navigation);
      if (verdict === "blocked") warnBlocked("blocked main-window redirect", navigation.url);
      // A load that the client itself started counts as failed and is retried later. Loading again at once could
      // redirect for ever.
      const isOwnLoad = load.refuseStartUrlLoad("start url redirected to an address that the client does not follow");
      if (verdict === "home" && !isOwnLoad) openWorkbench(navigation.url, "main-window-will-redirect");
    });
  }

  /**
   * Refuses the navigation and notes its end, which Electron doesn't report while the previous page is still loading
   * something, such as a picture.
   */
  function refuse(navigation: CancellableNavigation): void {
    navigation.preventDefault();
    state.nextUrl = null;
    state.overlay?.noteRefusal();
  }

  function judge(
    { isMainFrame, url }: CancellableNavigation,
    source: string,
  ): "blocked" | "follow" | "home" | "routed" {
    if (!isMainFrame || isBootPageUrl(url)) return "follow";
    if (routeInside(url, deps.resolveHandoffPath, source)) return "routed";
    if (isSiteHome(url)) return "home";
    const currentUrl = getWindowUrl(state.window);
    return deps.shouldAllowNavigation({ currentUrl, targetUrl: url }) ? "follow" : "blocked";
  }

  /** Turns a link that the client understands into a navigation inside the web application. False for other links. */
  function routeInside(url: string, resolvePath: NavigationPathResolver, source: string): boolean {
    const path = resolvePath(url, { source });
    if (path === null || !isDesktopNavigationPath(path)) return false;
    const targetUrl = describeBlockedDesktopUrl(url);
    // Doesn't check `isAwaitingPage`: that still counts the refused navigation as loading, although the page that asks
    // has loaded.
    if (tellWebApplication(path)) {
      console.info(LOG_TAG, "routed main-window navigation", { source, status: "accepted", targetUrl });
    } else {
      const currentUrl = describeCurrentUrl();
      console.warn(LOG_TAG, "ignored internal navigation request", {
        currentUrl,
        source,
        status: "ignored",
        targetUrl,
      });
    }
    return true;
  }

  /** Whether this is the site's home page. People get there after deleting their account, or from an unknown page. */
  function isSiteHome(url: string): boolean {
    const target = URL.parse(url);
    return target?.pathname === "/" && target.origin === URL.parse(deps.resolveStartUrl())?.origin;
  }

  function openWorkbench(url: string, source: string): void {
    const targetUrl = describeBlockedDesktopUrl(url);
    console.info(LOG_TAG, "routed main-window site home", { source, status: "accepted", targetUrl });
    void load.loadStartUrl();
  }

  function warnBlocked(event: string, url: string): void {
    console.warn(LOG_TAG, event, { currentUrl: describeCurrentUrl(), targetUrl: describeBlockedDesktopUrl(url) });
  }

  function describeCurrentUrl(): string {
    return describeBlockedDesktopUrl(getWindowUrl(state.window));
  }

  function requestMainWindowNavigation(path: string): boolean {
    // Doesn't tell the page while the overlay waits: a document that has loaded may not listen yet.
    if (!isAwaitingPage(state) && !state.overlay?.isWaiting() && tellWebApplication(path)) return true;
    // Earlier requests that still wait would take the page elsewhere again, so this request has to come after them.
    const isLate = state.waitingEvents.length > 0 && isDesktopNavigationPath(path);
    if (isLate) state.waitingEvents.push(["desktop-shell:navigate", { path }]);
    return false;
  }

  function tellWebApplication(path: string): boolean {
    if (!isDesktopNavigationPath(path) || !deps.showsWebApplication()) return false;
    sendWindowEvent(state.window, "desktop-shell:navigate", { path });
    return true;
  }
}

function isDesktopNavigationPath(path: string): boolean {
  return /^\/desktop(?:$|[?#/])/.test(path);
}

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
  /** Throws when the address may not leave the client. */
  openExternalUrl(url: string, source: string): void;
  resolveHandoffPath: NavigationPathResolver;
  resolveInternalPath: NavigationPathResolver;
  resolveStartUrl(): string;
  shouldAllowNavigation(navigation: { currentUrl: string; targetUrl: string }): boolean;
  /** Neither the boot page nor another site has the router. */
  showsWebApplication(): boolean;
  state: MainWindowState;
}

export interface MainWindowNavigation {
  /** Decides where links, forms, scripts and redirects of the window's page may lead. */
  guard(window: PlatformWindow): void;
  /** Asks the web application to go to one of its own paths; false when it isn't there to be asked. */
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
          // Refused and logged by the opener.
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
      // The client's own load ended here and nobody else repeats it. Loading at once would go round for ever.
      const isOwnLoad = load.refuseStartUrlLoad("start url redirected to an address that the client does not follow");
      if (verdict === "home" && !isOwnLoad) openWorkbench(navigation.url, "main-window-will-redirect");
    });
  }

  /** Where the page before it still loads, say a picture that never arrives, the platform doesn't tell of the end. */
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

  /** Replaces a link that the client understands by a move inside the web application. */
  function routeInside(url: string, resolvePath: NavigationPathResolver, source: string): boolean {
    const path = resolvePath(url, { source });
    if (path === null || !isDesktopNavigationPath(path)) return false;
    const targetUrl = describeBlockedDesktopUrl(url);
    // The page that asks is there to be told, while the navigation that ends here still counts as loading.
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

  /** Where the web application sends people after a deleted account or an unknown page. */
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
    // A document that has loaded may still need a while before it listens.
    if (!isAwaitingPage(state) && !state.overlay?.isWaiting() && tellWebApplication(path)) return true;
    // What was asked for earlier would lead the page away again.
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

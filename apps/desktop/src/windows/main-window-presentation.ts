/*
 * Connects the main window's navigation overlay with the loader, the health check and the rest of
 * the client. `cover` builds the overlay, which calls back when a navigation has finished or a
 * page can't be presented. A page's own report comes in through `report`, which checks the address
 * before the overlay hears of it. Both rely on the shared window state, whose `hasPresented` flag
 * separates the first startup from later reloads.
 */
import type { BootPagePhase } from "../boot-window/boot-page.ts";
import type { PlatformViewClass, PlatformWindow } from "../platform/windows.ts";
import { describeBlockedDesktopUrl } from "../security/desktop-security.ts";
import { LOG_TAG } from "./log-tag.ts";
import type { MainWindowLoad } from "./main-window-load.ts";
import { getUsableMainWindow, type MainWindowState } from "./main-window-state.ts";
import {
  createMainWindowNavigationOverlay,
  type FinishedNavigation,
  type MainWindowNavigationOverlay,
} from "./navigation-overlay.ts";
import { createNavigationOverlayView } from "./navigation-overlay-view.ts";
import type { RendererHealthCheck } from "./renderer-health-check.ts";
import { isAllowedMainWindowRendererUrl, OBSERVE_PRESENTATION } from "./renderer-presentation.ts";
import type { StartUrlProbe } from "./start-url-probe.ts";
import { sendWindowEvent } from "./window-events.ts";
import { getWindowUrl } from "./window-queries.ts";

export interface MainWindowPresentationDeps {
  bridgeScriptPath: string;
  buildStatusUrl(phase: BootPagePhase): string;
  delayMs: { first: number; final: number };
  healthCheck: RendererHealthCheck;
  isAllowedAppUrl(url: string): boolean;
  isBootPageUrl(url: string): boolean;
  isOtherSite(url: string): boolean;
  load: MainWindowLoad;
  onUrlChange(url: string): void;
  probeUrl: StartUrlProbe;
  /** Sends the current state to a new page, which has missed all earlier events. */
  pushState(): void;
  resolveStartUrl(): string;
  showsWebApplication(): boolean;
  state: MainWindowState;
  WebContentsView: PlatformViewClass;
}

export interface MainWindowPresentation {
  /**
   * Only returns the overlay. The caller has to store it in `state.overlay`, because `report`
   * looks for it there and answers false without it.
   */
  cover(window: PlatformWindow, backgroundColor: string): MainWindowNavigationOverlay;
  /** Called when the page at this address reports that it shows something. Returns whether the report is accepted. */
  report(rendererUrl: unknown): boolean;
}

/** Notices when the web application has come up, then starts its health check and sends it the current state. */
export function createMainWindowPresentation(deps: MainWindowPresentationDeps): MainWindowPresentation {
  const { healthCheck, load, state } = deps;

  return {
    // `healthCheck.resume` and `load.recover` are handed over without their objects, so both must
    // work without `this`.
    cover: (window, backgroundColor) =>
      createMainWindowNavigationOverlay({
        isAllowedAppUrl: deps.isAllowedAppUrl,
        isBootPageUrl: deps.isBootPageUrl,
        isOtherSite: deps.isOtherSite,
        mainWindow: window,
        onNavigationFinished,
        onPresentedDocumentKept: healthCheck.resume,
        onPresentationUnavailable: load.recover,
        presentationDelayMs: deps.delayMs,
        // Being async, this turns an error thrown by the call itself into a rejected promise.
        probePresentation: async () => window.webContents.executeJavaScript(OBSERVE_PRESENTATION),
        probeUrl: deps.probeUrl,
        startOver: () => void load.begin(),
        // Evaluated at each call, since `onNavigationFinished` changes the flag.
        resolveNavigationKind: () => (state.hasPresented ? "reload" : "startup"),
        showsWebApplication: deps.showsWebApplication,
        progress: state,
        view: createNavigationOverlayView({
          backgroundColor,
          bridgeScriptPath: deps.bridgeScriptPath,
          buildStatusUrl: deps.buildStatusUrl,
          mainWindow: window,
          WebContentsView: deps.WebContentsView,
        }),
      }),

    // The value comes from the page and can be of any type. The strict comparison turns away
    // whatever isn't a string, and also a late report from a document whose address the window has
    // since left.
    report(rendererUrl) {
      const window = getUsableMainWindow(state);
      if (!window || rendererUrl !== getWindowUrl(window)) return false;
      if (!isAllowedMainWindowRendererUrl(rendererUrl, deps.resolveStartUrl())) return false;
      return state.overlay?.reportRendererPresentationReady(rendererUrl) ?? false;
    },
  };

  function onNavigationFinished(navigation: FinishedNavigation): void {
    const { diagnostic, navigationKind, presentationSource, targetUrl } = navigation;
    // Has to come before the health check starts, because resetting also stops that check. It
    // cancels a pending retry too, which would otherwise load over the page that has just come up.
    load.reset();
    state.hasPresented = true;
    healthCheck.start();
    const url = describeBlockedDesktopUrl(targetUrl);
    console.info(LOG_TAG, "main window renderer ready", { url, navigationKind, presentationSource, status: "ok" });

    // Read afresh, since the page may have moved on from `targetUrl`.
    const currentUrl = getWindowUrl(state.window);
    if (currentUrl) deps.onUrlChange(currentUrl);
    deps.pushState();
    if (navigationKind === "reload") {
      // Stored before the event goes out, so that a page which asks for it on receiving the event
      // finds it.
      state.reloadDiagnostic = diagnostic;
      sendWindowEvent(state.window, "desktop-shell:main-window-reload-completed");
    }
  }
}

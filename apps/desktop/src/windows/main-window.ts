/*
 * Builds the helpers that load, cover, guard and watch the main window, and joins them through one
 * shared `state` object. The helpers are made once and can outlive a window; create() opens a
 * native window, records it in `state`, attaches the listeners and then starts the load. A page
 * that the health check finds broken goes back to the load for recovery, and the overlay covers
 * the gap until a document has shown itself. When the window closes, forget() clears `state` in
 * place, so the same helpers serve the next window.
 */
import { buildMainWindowBootPageUrl, isMainWindowBootPageUrl } from "../boot-window/boot-page.ts";
import type { PlatformWebContents } from "../platform/web-contents.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import { allowPreventUnload } from "./allow-prevent-unload.ts";
import { createBellAttention } from "./bell-attention.ts";
import { createCloseFlush } from "./close-flush.ts";
import { createFindBar } from "./find-bar.ts";
import { followDocument } from "./follow-document.ts";
import { forgetBootPage } from "./forget-boot-page.ts";
import { guardMainWindowClosing } from "./main-window-closing.ts";
import { createMainWindowLoad } from "./main-window-load.ts";
import { createMainWindowNavigation } from "./main-window-navigation.ts";
import { createMainWindowPresentation } from "./main-window-presentation.ts";
import { createMainWindowState, getUsableMainWindow, type MainWindowState } from "./main-window-state.ts";
import { resolveMainWindowBackgroundColor, resolveMainWindowThemeMode } from "./main-window-theme.ts";
import { openNativeMainWindow } from "./native-main-window.ts";
import { type ReloadOptions, reloadMainWindow } from "./reload-main-window.ts";
import { createRendererHealthCheck } from "./renderer-health-check.ts";
import { resolveDefaultRendererPresentationDelayMs } from "./renderer-presentation.ts";
import { createStartUrlProbe } from "./start-url-probe.ts";
import { watchMainWindow } from "./watch-main-window.ts";
import { resolveMainWindowChromeOptions } from "./window-chrome.ts";
import { sendWindowEvent } from "./window-events.ts";
import { getDocumentUrl, getWindowUrl } from "./window-queries.ts";
import type { WindowRuntimeDeps } from "./window-runtime-deps.ts";

/** How long a page may take to hydrate, sign in and render before an empty page counts as broken. */
const STARTUP_GRACE_MS = 30_000;

/**
 * `state` is the object that the helpers and the caller share, so it must be changed in place and
 * not swapped for another.
 */
interface MainWindowParts {
  deliverWaitingEvents(): void;
  finishSettings(): Promise<unknown>;
  pushState(): void;
  state: MainWindowState;
}

/** Manages the window that shows the web application: puts its parts together, and opens a new one if it is gone. */
export function createMainWindowRuntime(
  deps: Required<WindowRuntimeDeps>,
  { deliverWaitingEvents, finishSettings, pushState, state }: MainWindowParts,
) {
  const { buildDesktopSettingsState, isQuitting, onMainWindowUrlChange, platform, resolveStartUrl, windowTitle } = deps;
  const pagePath = deps.mainWindowBootHtmlPath;
  const isBootPageUrl = (url: string) => isMainWindowBootPageUrl(url, pagePath);
  // Takes only http and https addresses: `about:blank` or a local page is neither the web
  // application nor another site.
  const isOtherSite = (url: string) => /^https?:/.test(url) && !deps.isAllowedAppUrl(url);
  // The error flag is needed because Chromium's error page keeps the address that failed, which
  // can be an allowed one.
  const showsWebApplication = () => !state.showsErrorPage && deps.isAllowedAppUrl(getDocumentUrl(state.window));
  // An error page at another site's address doesn't count: that site, not the web application, is
  // what failed to load.
  const showsStopgap = () => {
    const url = getWindowUrl(state.window);
    return isBootPageUrl(url) || (state.showsErrorPage && !isOtherSite(url));
  };
  // Reads the theme on each call, so a page address built after a change of the settings carries
  // the new theme.
  const buildBootPageUrl = (page: { phase: string; failureCount?: number; nextRetryDelayMs?: number }) => {
    const themeMode = resolveMainWindowThemeMode(buildDesktopSettingsState());
    return buildMainWindowBootPageUrl({ ...page, pagePath, themeMode, windowTitle });
  };
  const probeUrl = createStartUrlProbe(deps.mainWindowProbeRequest);

  const healthCheck = createRendererHealthCheck({
    graceMs: STARTUP_GRACE_MS,
    isBootPageUrl,
    // The arrow function puts off the lookup of `load`, which is declared only after this call:
    // naming `load.recover` directly would throw here. The health check in turn goes into the
    // load, so the two need each other.
    onUnhealthy: (reason) => load.recover(reason),
    state,
  });
  const load = createMainWindowLoad({ buildBootPageUrl, healthCheck, probeUrl, resolveStartUrl, showsStopgap, state });
  const navigation = createMainWindowNavigation({
    isBootPageUrl,
    load,
    openExternalUrl: deps.openValidatedExternalUrl,
    resolveHandoffPath: deps.resolveMainWindowHandoffNavigationPath,
    resolveInternalPath: deps.resolveMainWindowInternalNavigationPath,
    resolveStartUrl,
    shouldAllowNavigation: deps.shouldAllowMainWindowNavigation,
    showsWebApplication,
    state,
  });
  const presentation = createMainWindowPresentation({
    bridgeScriptPath: deps.mainWindowNavigationOverlayBridgeScriptPath,
    buildStatusUrl: (phase) => buildBootPageUrl({ phase }),
    delayMs: {
      first: resolveDefaultRendererPresentationDelayMs({
        isPackaged: deps.app.isPackaged,
        startUrl: resolveStartUrl(),
      }),
      final: STARTUP_GRACE_MS,
    },
    healthCheck,
    isAllowedAppUrl: deps.isAllowedAppUrl,
    isBootPageUrl,
    isOtherSite,
    load,
    onUrlChange: onMainWindowUrlChange,
    probeUrl,
    pushState,
    resolveStartUrl,
    showsWebApplication,
    state,
    WebContentsView: deps.WebContentsView,
  });
  const attention = createBellAttention({ app: deps.app, BrowserWindow: deps.BrowserWindow, platform, state });
  const closeFlush = createCloseFlush({ finishSettings, isQuitting, showsWebApplication, state });

  return {
    attention,
    closeFlush,
    create,
    isOtherSite,
    load,
    navigation,
    presentation,
    reload,
    retryFromOverlay,
    showsWebApplication,
    syncZoom,
  };

  // Opens a window without looking for an existing one; reload() checks first. The window is
  // returned while its page is still loading.
  function create(): PlatformWindow {
    const backgroundColor = resolveMainWindowBackgroundColor(buildDesktopSettingsState());
    const window = openNativeMainWindow({ ...deps, backgroundColor });
    state.window = window;
    // forget() skips its reset if the old window closes after this one has opened, so the old
    // window's value could otherwise remain.
    state.hasPresented = false;
    deps.onMainWindowCreated(window);

    // Listeners run in this order: a new document closes the find bar before the overlay covers the window, and the
    // overlay learns that the document has loaded before the page gets the waiting events.
    state.findBar = createFindBar({
      bridgeScriptPath: deps.findBarBridgeScriptPath,
      mainWindow: window,
      pagePath: deps.findBarHtmlPath,
      WebContentsView: deps.WebContentsView,
    });
    state.overlay = presentation.cover(window, backgroundColor);
    window.webContents.on("did-finish-load", deliverWaitingEvents);
    allowPreventUnload(window, { source: "main-window" });
    navigation.guard(window);
    followDocument(window.webContents, state);
    forgetBootPage(window.webContents, isBootPageUrl);
    watchMainWindow(window, {
      isBootPageUrl,
      onFocus: attention.clear,
      onNavigated: syncZoom,
      onNavigationStarted: load.noteNavigation,
      onPageCrashed: load.recover,
      onStandstill: load.noteStandstill,
      onUrlChange: onMainWindowUrlChange,
    });
    guardMainWindowClosing(window, {
      destroyAfterFlush: closeFlush.destroyAfterFlush,
      isQuitting,
      onClosed: () => forget(window),
      onDestroyedWhileQuitting: deps.onMainWindowDestroyedWhileQuitting,
      platform,
    });

    // Starts last, when the listeners above are in place to see the load's first events. Nothing
    // waits for it, so the caller gets the window at once.
    void load.begin();
    if (deps.isDevToolsEnabled) window.webContents.openDevTools({ mode: "detach" });
    return window;
  }

  function forget(window: PlatformWindow): void {
    attention.clear();
    // A newer window can have taken its place.
    if (state.window !== window) return;
    load.reset();
    // Copies fresh values into the same object: the helpers hold a reference to it, and a new
    // object would leave them with the closed window.
    Object.assign(state, createMainWindowState());
  }

  function reload(options: ReloadOptions): void {
    const window = getUsableMainWindow(state);
    if (window) reloadMainWindow(window, options, { isBootPageUrl, load, state });
    else create();
  }

  // The overlay decides whether the request counts and calls `retry` itself. False if there is no
  // overlay or it refuses.
  function retryFromOverlay(requestingPage: PlatformWebContents): boolean {
    const retry = () => reload({ source: "navigation-overlay-retry" });
    return state.overlay?.retryNow(requestingPage, retry) ?? false;
  }

  /** Zoom belongs to a page's origin, so it can change with every navigation and with other windows' zoom. */
  function syncZoom(): void {
    const window = getUsableMainWindow(state);
    if (!window) return;
    const { zoomFactor } = window.webContents;
    // The position depends on the zoom, so it is worked out again here; openNativeMainWindow
    // starts from a zoom of 1.
    const { trafficLightPosition } = resolveMainWindowChromeOptions(platform, zoomFactor);
    if (trafficLightPosition) window.setWindowButtonPosition(trafficLightPosition);
    sendWindowEvent(window, "desktop-shell:window-zoom-changed", zoomFactor);
    state.findBar?.syncBounds();
    state.overlay?.syncZoom();
  }
}

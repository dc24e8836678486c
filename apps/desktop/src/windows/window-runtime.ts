/*
 * Builds the client's windows around one shared, mutable state object, through which the parts see
 * the current main window, its overlay, its find bar and the waiting events. Events for the page
 * take two routes: state is sent at once or dropped, while user requests bring the window up and
 * wait until the web application can take them. The main window's part is built first, with
 * callbacks into parts that are built after it. A settings change goes out in one broadcast to the
 * native window, the overlay and both pages.
 */
import type { PlatformWebContents } from "../platform/web-contents.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import { createCheckoutWindow } from "./checkout-window.ts";
import { hideWindow } from "./hide-window.ts";
import { createMainWindowRuntime } from "./main-window.ts";
import { createMainWindowState, getUsableMainWindow } from "./main-window-state.ts";
import { resolveMainWindowBackgroundColor } from "./main-window-theme.ts";
import { isAwaitingPage } from "./page-progress.ts";
import type { ReloadOptions } from "./reload-main-window.ts";
import { createSettingsWindow } from "./settings-window.ts";
import type { NavigationDiagnostic } from "./tracked-navigation.ts";
import { createMainWindowEvents } from "./window-events.ts";
import { isWindowUsable } from "./window-queries.ts";
import { revealWindowOrCreate, shouldRevealWindowOnActivate } from "./window-reveal.ts";
import type { WindowRuntimeDeps } from "./window-runtime-deps.ts";

export type WindowRuntime = ReturnType<typeof createWindowRuntime>;

/** Owns the main, settings and checkout windows. Other components reach them through what this returns. */
export function createWindowRuntime(inputs: WindowRuntimeDeps) {
  // The inputs are spread last, so they win over the defaults. That also holds for a key that is
  // present but undefined: leave an optional input out instead.
  const deps: Required<WindowRuntimeDeps> = {
    platform: process.platform,
    isDevToolsEnabled: process.env.DESKTOP_DEVTOOLS === "1",
    onMainWindowCreated: () => {},
    ...inputs,
  };
  const { buildDesktopSettingsState, getDesktopUpdaterState } = deps;
  const state = createMainWindowState();
  // The three callbacks are hoisted functions, but they use settingsWindow and events, which are
  // assigned further down. They must not be called while the main window's part is being built, or
  // they throw.
  const mainWindow = createMainWindowRuntime(deps, { deliverWaitingEvents, finishSettings, pushState, state });
  const { attention, closeFlush, load, navigation, presentation } = mainWindow;
  const settingsWindow = createSettingsWindow({
    BrowserWindow: deps.BrowserWindow,
    bridgeScriptPath: deps.settingsWindowBridgeScriptPath,
    buildDesktopSettingsState,
    pagePath: deps.settingsWindowHtmlPath,
    state,
  });
  const checkoutWindow = createCheckoutWindow({
    BrowserWindow: deps.BrowserWindow,
    dialog: deps.dialog,
    openExternalUrl: deps.openValidatedExternalUrl,
    resolveStartUrl: deps.resolveStartUrl,
    state,
  });
  const events = createMainWindowEvents({
    isOtherSite: mainWindow.isOtherSite,
    openWorkbench: load.loadStartUrl,
    showMainWindow,
    showsWebApplication: mainWindow.showsWebApplication,
    state,
  });
  const { requestMainWindowEvent, sendMainWindowEvent } = events;

  return {
    beginMainWindowLoad: load.begin,
    broadcastDesktopSettingsState,
    broadcastDesktopUpdaterState,
    clearDesktopTerminalBellAttention: attention.clear,
    completeMainWindowBeforeCloseFlush: closeFlush.complete,
    consumeMainWindowReloadDiagnostic,
    createMainWindow: mainWindow.create,
    ensureSettingsWindow: settingsWindow.ensure,
    // Reads the state on each call, because the window can be replaced. The result may be null or
    // already destroyed, so check it before use.
    getMainWindow: () => state.window,
    hideDesktopWindow,
    isAwaitingMainWindowPage: () => isAwaitingPage(state),
    // Without a find bar the optional call gives undefined, which the comparison turns into false.
    isFindBarPage: (page: PlatformWebContents) => state.findBar?.isPage(page) === true,
    loadMainWindowStartUrl: load.loadStartUrl,
    openBillingCheckoutWindow: checkoutWindow.open,
    reloadWindow,
    reportMainWindowRendererPresentationReady: presentation.report,
    requestDesktopTerminalBellAttention: attention.request,
    requestMainWindowEvent,
    requestMainWindowNavigation: navigation.requestMainWindowNavigation,
    requestPendingDesktopAttentionActivation,
    retryMainWindowLoadFromNavigationOverlay: mainWindow.retryFromOverlay,
    sendMainWindowEvent,
    sendSettingsWindowEvent: settingsWindow.send,
    setMainWindowFindBarOpen,
    // Also true when there is no main window: showMainWindow then creates one.
    shouldRevealMainWindowOnActivate: () => shouldRevealWindowOnActivate(state.window),
    showMainWindow,
    showsWebApplication: mainWindow.showsWebApplication,
    syncMainWindowZoom: mainWindow.syncZoom,
  };

  function showMainWindow(): void {
    // Set first, so that code which runs during the reveal or the creation already sees it.
    state.isWantedAgain = true;
    revealWindowOrCreate(state.window, mainWindow.create);
  }

  /** Reloads the given window if it is the settings window, and the main window in every other case. */
  function reloadWindow(window: PlatformWindow | null, options: ReloadOptions = {}): void {
    // The settings window's reload returns whether it took the window. Null or an unknown window
    // therefore ends up reloading the main one.
    if (!settingsWindow.reload(window, options)) mainWindow.reload(options);
  }

  /** Does nothing and returns false unless the request comes from the main window's page. */
  function setMainWindowFindBarOpen(sender: PlatformWebContents, open: boolean): boolean {
    // The sender is compared by identity with the page of the usable main window, so a request
    // from the settings window, or from a main window since destroyed, changes nothing.
    if (!state.findBar || getUsableMainWindow(state)?.webContents !== sender) return false;
    if (open) state.findBar.open();
    else state.findBar.close();
    return true;
  }

  function hideDesktopWindow(window: PlatformWindow | null): boolean {
    if (!isWindowUsable(window)) return false;
    hideWindow(window, deps.platform);
    return true;
  }

  // The native background and the overlay take the new colour even while another site is open in
  // the main window; the page event is dropped then.
  function broadcastDesktopSettingsState(): void {
    const settings = buildDesktopSettingsState();
    const backgroundColor = resolveMainWindowBackgroundColor(settings);
    getUsableMainWindow(state)?.setBackgroundColor(backgroundColor);
    state.overlay?.updateAppearance({ backgroundColor });
    sendMainWindowEvent("desktop-terminal-settings:changed", settings);
    settingsWindow.send("desktop-settings:changed", settings);
  }

  function broadcastDesktopUpdaterState(): void {
    sendMainWindowEvent("desktop-updater:changed", getDesktopUpdaterState());
  }

  // The order matters: a change that the settings window asks for while it closes is still covered
  // by the wait for the disk. Waiting first would miss it.
  async function finishSettings(): Promise<void> {
    await settingsWindow.close();
    await deps.whenSettingsSaved();
  }

  // Settings and updater state go before the waiting events, so that the page handles a user's
  // request with current state.
  function pushState(): void {
    sendMainWindowEvent("desktop-terminal-settings:changed", buildDesktopSettingsState());
    broadcastDesktopUpdaterState();
    deliverWaitingEvents();
  }

  // Looks up events only when called. Passing events.deliverWaitingEvents itself to the main
  // window's part would fail, since events isn't assigned at that point.
  function deliverWaitingEvents(): void {
    events.deliverWaitingEvents();
  }

  // Passes a pending activation on as a request, not as state, so it shows the main window and
  // waits for the page if need be. The result tells whether there was one.
  function requestPendingDesktopAttentionActivation(): boolean {
    const isPending = attention.takeActivation();
    if (isPending) requestMainWindowEvent("desktop-shell:attention-activated");
    return isPending;
  }

  /** Returns the diagnostic only once. */
  function consumeMainWindowReloadDiagnostic(): NavigationDiagnostic | null {
    // Kept in a local before the state is cleared; a later call gets null until another diagnostic
    // is stored.
    const diagnostic = state.reloadDiagnostic;
    state.reloadDiagnostic = null;
    return diagnostic;
  }
}

/*
 * Assembles a window runtime for tests, with fakes in place of the platform and the service. Page
 * loads and connection probes both read the same switch, so a test takes the service down or up in
 * one place. Links opened externally and message boxes are recorded for the test to check. After
 * an action, a test calls `settle` to let loads and due timers finish before it looks at the
 * windows.
 */
import { EventEmitter } from "node:events";
import { vi } from "vitest";
import type { PageUpdaterState } from "../../bridge/contract/updater.ts";
import type { PlatformClientRequest } from "../../platform/net.ts";
import type { DesktopSettingsState } from "../../settings/settings-state.ts";
import { createWindowRuntime } from "../window-runtime.ts";
import type { WindowRuntimeDeps } from "../window-runtime-deps.ts";
import type { PageAnswer } from "./fake-page.ts";
import { createFakeWindowSystem, type FakeWindow } from "./fake-windows.ts";

export const START_URL = "http://localhost:4000/desktop";

/** A window runtime over fake windows and a service that the test switches on and off. Needs fake timers. */
export function openTestClient(overrides: Partial<WindowRuntimeDeps> = {}) {
  const service = {
    isUp: true,
    /** How the service answers a request for a document while it is up. */
    answer: (_url: string): PageAnswer => "document",
  };
  // Asked at each load, so flipping `isUp` affects loads still to come. While the service is down
  // they fail with -102, Chromium's code for a refused connection. Local `file:` pages do not ask
  // and load either way.
  const system = createFakeWindowSystem((url) => (service.isUp ? service.answer(url) : { errorCode: -102 }));
  const opened: string[] = [];
  const showMessageBox = vi.fn().mockResolvedValue({});
  // The runtime gets this same object each time, so a test can change a setting in place.
  const settings = { effectiveThemeMode: "light" } as DesktopSettingsState;
  const deps: WindowRuntimeDeps = {
    app: { isPackaged: true },
    BrowserWindow: system.BrowserWindow,
    WebContentsView: system.WebContentsView,
    dialog: { showMessageBox },
    platform: "linux",
    isDevToolsEnabled: false,
    windowTitle: "Orvane Workbench",
    mainWindowIconPath: null,
    mainWindowBootHtmlPath: "/app/boot.html",
    mainWindowBridgeScriptPath: "/app/main-window.preload.js",
    mainWindowNavigationOverlayBridgeScriptPath: "/app/navigation-overlay.preload.js",
    mainWindowStateStore: {
      load: () => ({ bounds: { width: 1600, height: 980 }, isMaximized: false, isFullScreen: false }),
      manage: () => {},
    },
    findBarHtmlPath: "/app/find-bar.html",
    findBarBridgeScriptPath: "/app/find-bar.preload.js",
    settingsWindowHtmlPath: "/app/settings.html",
    settingsWindowBridgeScriptPath: "/app/settings-window.preload.js",
    resolveStartUrl: () => START_URL,
    buildDesktopSettingsState: () => settings,
    whenSettingsSaved: async () => {},
    getDesktopUpdaterState: () => ({ phase: "idle", localSetupWorkActive: false }) as PageUpdaterState,
    // Each probe gets a new request, since one request reports one outcome.
    mainWindowProbeRequest: () => requestService(() => service.isUp),
    isAllowedAppUrl: (url) => url.startsWith("http://localhost:4000/"),
    openValidatedExternalUrl: (url) => {
      if (url.startsWith("file:")) throw new Error("Blocked external URL.");
      opened.push(url);
    },
    resolveMainWindowHandoffNavigationPath: () => null,
    resolveMainWindowInternalNavigationPath: () => null,
    shouldAllowMainWindowNavigation: ({ targetUrl }) => targetUrl.startsWith("http://localhost:4000/desktop"),
    onMainWindowUrlChange: () => {},
    isQuitting: () => false,
    onMainWindowDestroyedWhileQuitting: () => {},
    ...overrides,
  };
  const runtime = createWindowRuntime(deps);

  return {
    opened,
    runtime,
    service,
    settings,
    showMessageBox,
    windows: system.windows,
    /** The main window with the web application loaded and presented. */
    async openPresentedWindow(): Promise<FakeWindow> {
      runtime.createMainWindow();
      // The load must finish first, because the report below passes the address that the page
      // shows by then.
      await settle();
      const window = this.mainWindow();
      runtime.reportMainWindowRendererPresentationReady(window.page.getURL());
      return window;
    },
    mainWindow: () => runtime.getMainWindow() as unknown as FakeWindow,
    overlay() {
      // The last view is the topmost one. This throws when the window has no views, so call it
      // only once an overlay exists.
      const view = this.mainWindow().views.at(-1)!;
      return { view, isShown: view.isVisibleView, phase: phaseOf(view.webContents.getURL()) };
    },
  };
}

/** Runs everything that is due without moving the clock. */
export async function settle(): Promise<void> {
  await vi.advanceTimersByTimeAsync(0);
}

export function phaseOf(bootPageUrl: string): string | null {
  return new URL(bootPageUrl).searchParams.get("phase");
}

/**
 * While the service is up, the probe gets a response, though with status 500; only a service that
 * is down causes a connection error.
 */
function requestService(isUp: () => boolean): PlatformClientRequest {
  const request = new EventEmitter();
  return Object.assign(request, {
    // Electron reports an error when an answered request is aborted.
    abort: () => queueMicrotask(() => request.emit("error", new Error("aborted"))),
    // Deferred so that the caller can still attach listeners after `end`; an "error" event without
    // a listener would throw. The switch is read when the microtask runs, not when `end` is
    // called.
    end: () =>
      queueMicrotask(() => {
        if (isUp()) request.emit("response", { statusCode: 500 });
        else request.emit("error", new Error("net::ERR_CONNECTION_REFUSED"));
      }),
  }) as unknown as PlatformClientRequest;
}

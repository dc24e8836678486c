import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { SendMainWindowEvent } from "../bridge/contract/main-window-events.ts";
import type { PlatformWebContents, PlatformWebContentsRegistry } from "../platform/web-contents.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import type { DesktopUpdater } from "../updates/desktop-updater.ts";
import type { MainWindowServices } from "../windows/main-window-services.ts";
import type { WindowRuntime } from "../windows/window-runtime.ts";
import type { ApplicationMenuActions, ZoomDirection } from "./application-menu-options.ts";
import type { DebugOptions } from "./debug-options.ts";
import { LOG_TAG } from "./log-tag.ts";

export interface ApplicationMenuActionDeps {
  /** Ends the agents' terminals before a sign-out. */
  closeCodexTerminals?(): Promise<unknown>;
  debugOptions: DebugOptions;
  /** Signs the person out if there is no page that could do it. */
  forgetSession?(): Promise<void>;
  embeddedIde?: {
    ownsWebContents(page: PlatformWebContents): boolean;
    reload(options: { ignoreCache: boolean }): boolean;
  } | null;
  getWindowRuntime(): Pick<
    WindowRuntime,
    | "getMainWindow"
    | "isFindBarPage"
    | "reloadWindow"
    | "requestMainWindowEvent"
    | "showMainWindow"
    | "showsWebApplication"
    | "syncMainWindowZoom"
  >;
  mainWindowServices: Pick<
    MainWindowServices,
    "ensureSettingsWindow" | "requestDeleteSelectedDesktopProject" | "requestNewDesktopProject"
  >;
  quit: { requestAppQuit(request: { allowRelaunch?: boolean; source: string }): void };
  updater: Pick<DesktopUpdater, "checkNow" | "getState" | "isAvailable" | "requestQuitAndInstall">;
  webContents: Pick<PlatformWebContentsRegistry, "getFocusedWebContents">;
}

// The platform counts zoom in levels of 20 per cent; one step is half a level.
const ZOOM_STEP = Math.sqrt(1.2);

/** Binds the menu's items to the client. Most only bring the page forward and ask it to act. */
export function createApplicationMenuActions(deps: ApplicationMenuActionDeps): ApplicationMenuActions {
  const { debugOptions, embeddedIde, getWindowRuntime, mainWindowServices, quit, updater, webContents } = deps;
  const request: SendMainWindowEvent = (...event) => getWindowRuntime().requestMainWindowEvent(...event);

  return {
    onCheckForUpdates: () => void updater.checkNow(),
    onConfigureAgents: () => request("desktop-shell:request-configure-agents"),
    onDeleteSelectedProject: mainWindowServices.requestDeleteSelectedDesktopProject,
    onForceReloadWindow: (window) => reload(window, { ignoreCache: true }),
    onNewProject: mainWindowServices.requestNewDesktopProject,
    onOpenProjectSettings: () => request("desktop-shell:request-project-settings"),
    onOpenSettings: () => mainWindowServices.ensureSettingsWindow(),
    onOpenSupportImpersonation: () => request("desktop-shell:request-support-impersonation"),
    onQuit: () => quit.requestAppQuit({ source: "application-menu" }),
    onQuitAndInstallUpdate() {
      if (!updater.requestQuitAndInstall()) return;
      quit.requestAppQuit({ allowRelaunch: true, source: "application-menu-update" });
    },
    onRebootSelectedForgebay: (target) => request("desktop-forgebay:request-reboot-selected", target),
    onReloadWindow: (window) => reload(window, { ignoreCache: false }),
    onResetSelectedForgebay: (target) => request("desktop-forgebay:request-reset-selected", target),
    onSetDesktopDebugLogCategoryEnabled(category, enabled) {
      const others = debugOptions.getDesktopDebugLogCategories()?.filter((other) => other !== category) ?? [];
      debugOptions.applyDesktopDebugLogCategories(enabled ? [...others, category] : others);
    },
    onSetTranscriptProvenanceDebugEnabled: debugOptions.applyTranscriptProvenanceDebugEnabled,
    onShowWorkbench() {
      getWindowRuntime().showMainWindow();
      // The way out of a machine's editor for people without a mouse: the editor keeps all keys to itself.
      if (isEditorFocused()) getWindowRuntime().getMainWindow()?.webContents.focus();
    },
    onSignOut: () => void signOut(),
    onToggleRendererDebugMenuItem: debugOptions.applyRendererDebugMenuItemToggle,
    onZoomWindow: zoomFocusedPage,
  };

  async function signOut(): Promise<void> {
    await attempt("closing terminals before sign-out", deps.closeCodexTerminals);
    const hasPage = getWindowRuntime().showsWebApplication();
    request("desktop-auth:request-sign-out");
    // Without a page, the request would wait for one, and be lost if the client quits first. With a page, the session
    // has to stay, since the page needs it to sign out.
    if (!hasPage) await attempt("sign-out without the page", deps.forgetSession);
  }

  async function attempt(what: string, step: (() => Promise<unknown>) | undefined): Promise<void> {
    try {
      await step?.();
    } catch (error) {
      console.warn(LOG_TAG, `${what} failed`, { error: errorMessage(error) });
    }
  }

  function reload(window: PlatformWindow | null, { ignoreCache }: { ignoreCache: boolean }): void {
    if (isEditorFocused()) embeddedIde?.reload({ ignoreCache });
    else getWindowRuntime().reloadWindow(window, { ignoreCache, source: "application-menu" });
  }

  function isEditorFocused(): boolean {
    const page = webContents.getFocusedWebContents();
    return page !== null && embeddedIde?.ownsWebContents(page) === true;
  }

  function zoomFocusedPage(direction: ZoomDirection): void {
    const windows = getWindowRuntime();
    const focused = webContents.getFocusedWebContents();
    // The find bar always has the zoom of the page that it searches.
    const page = focused && windows.isFindBarPage(focused) ? windows.getMainWindow()?.webContents : focused;
    if (!page) return;
    if (direction === "reset") page.zoomFactor = 1;
    else page.zoomFactor *= direction === "in" ? ZOOM_STEP : 1 / ZOOM_STEP;
    // Pages of one origin share their zoom, so the main window's may have changed with it.
    windows.syncMainWindowZoom();
  }
}

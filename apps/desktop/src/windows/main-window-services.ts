/*
 * Turns requests for settings, projects, downloads and screenshots into calls on the window
 * runtime, the network or the page. Project requests become events for the web application, and so
 * do the settings while its page offers them. Apart from one flag for that offer, nothing is kept
 * between calls.
 */
import type { AppScreenshot, DesktopDownloadRequest } from "../bridge/contract/shell.ts";
import { resolveDesktopConvexUrl } from "../foundation/service-urls.ts";
import type { PlatformApp } from "../platform/app.ts";
import type { PlatformNet } from "../platform/net.ts";
import { downloadDesktopUrlToFile } from "./download-file.ts";
import type { WindowRuntime } from "./window-runtime.ts";

export interface MainWindowServicesDeps {
  app: Pick<PlatformApp, "getPath" | "isPackaged">;
  /**
   * Asked for at each use, so the services can be created before the runtime exists.
   */
  getWindowRuntime(): WindowRuntime;
  net: Pick<PlatformNet, "fetch">;
}

export type MainWindowServices = ReturnType<typeof createMainWindowServices>;

/** What menus, tray and pages ask of the main window. */
export function createMainWindowServices({ app, getWindowRuntime, net }: MainWindowServicesDeps) {
  let settingsNavigationAvailable = false;
  return {
    captureMainWindowScreenshot,
    downloadValidatedWorkspaceUrlToDesktop,
    ensureSettingsWindow,
    requestDeleteSelectedDesktopProject,
    requestNewDesktopProject,
    setSettingsNavigationAvailable(available: boolean) {
      settingsNavigationAvailable = available;
    },
  };

  /** Opens the web application's own settings when its page offers them, else the local settings window. */
  function ensureSettingsWindow({ section = null }: { section?: string | null } = {}): void {
    const windows = getWindowRuntime();
    // Also checks the page: if it crashes or is being replaced, the flag stays set until the next document resets it.
    const isOffered = settingsNavigationAvailable && !windows.isAwaitingMainWindowPage();
    if (isOffered) windows.requestMainWindowEvent("desktop-shell:request-settings", { section });
    else windows.ensureSettingsWindow();
  }

  function requestNewDesktopProject(): void {
    getWindowRuntime().requestMainWindowEvent("desktop-onboarding:request-new-project", { source: "application_menu" });
  }

  function requestDeleteSelectedDesktopProject({ alias }: { alias?: string | null } = {}): void {
    // The alias is trimmed, and left out if nothing remains: `" a "` is sent as `"a"`, while `"
    // "` or null adds no property.
    getWindowRuntime().requestMainWindowEvent("desktop-forgebay:request-delete-selected-project", {
      source: "application_menu",
      ...(alias?.trim() && { alias: alias.trim() }),
    });
  }

  async function downloadValidatedWorkspaceUrlToDesktop({ fileName, url }: DesktopDownloadRequest): Promise<string> {
    // Only the origin is passed on, without the path of the service's URL. It depends on whether
    // the app is packaged.
    const allowedOrigin = new URL(resolveDesktopConvexUrl({ isPackaged: app.isPackaged })).origin;
    return downloadDesktopUrlToFile({
      allowedOrigin,
      downloadsDir: app.getPath("downloads"),
      // Wrapped so that `fetch` is still called as a method of `net`.
      fetch: (...request) => net.fetch(...request),
      fileName,
      url,
    });
  }

  async function captureMainWindowScreenshot(): Promise<AppScreenshot> {
    const window = getWindowRuntime().getMainWindow();
    // Checked first because a destroyed window can no longer be captured.
    if (!window || window.isDestroyed()) throw new Error("Main window screenshot capture is unavailable.");
    const png = (await window.webContents.capturePage()).toPNG();
    // An empty image counts as a failure, so callers never get a screenshot without data.
    if (!(png instanceof Uint8Array) || png.length === 0) {
      throw new Error("Main window screenshot capture returned invalid data.");
    }
    // The bytes are copied into a plain array of numbers, one element per byte.
    return { contentType: "image/png", data: [...png], filename: "orvane-app-screenshot.png" };
  }
}

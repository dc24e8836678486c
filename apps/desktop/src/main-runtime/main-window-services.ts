/*
 * Passes requests from elsewhere in the application on to the main window, looking the window
 * runtime up anew at each use, so the services can be created before there is a window. New
 * projects, deletions and the web application's settings go out as named main window events, while
 * a screenshot reads the window itself. One flag, set from outside and off at first, decides where
 * the settings open.
 */
import type { AppScreenshot } from "./bridge/contract/shell.ts";
import type { WindowRuntime } from "./windows/window-runtime.ts";

export type MainWindowServices = ReturnType<typeof createMainWindowServices>;

/** What menus, tray and pages ask of the main window. */
export function createMainWindowServices({ getWindowRuntime }: { getWindowRuntime(): WindowRuntime }) {
  let settingsNavigationAvailable = false;
  return {
    captureMainWindowScreenshot,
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
    if (settingsNavigationAvailable) windows.requestMainWindowEvent("desktop-shell:request-settings", { section });
    else windows.ensureSettingsWindow();
  }

  function requestNewDesktopProject(): void {
    getWindowRuntime().requestMainWindowEvent("desktop-onboarding:request-new-project", { source: "application_menu" });
  }

  function requestDeleteSelectedDesktopProject({ alias }: { alias?: string | null } = {}): void {
    // A blank alias is left out of the event: "  " trims to "" and spreads nothing, while " harbor
    // " is sent as "harbor".
    getWindowRuntime().requestMainWindowEvent("desktop-forgebay:request-delete-selected-project", {
      source: "application_menu",
      ...(alias?.trim() && { alias: alias.trim() }),
    });
  }

  async function captureMainWindowScreenshot(): Promise<AppScreenshot> {
    const window = getWindowRuntime().getMainWindow();
    if (!window || window.isDestroyed()) throw new Error("Main window screenshot capture is unavailable.");
    const png = (await window.webContents.capturePage()).toPNG();
    if (!(png instanceof Uint8Array) || png.length === 0) {
      throw new Error("Main window screenshot capture returned invalid data.");
    }
    // Spreading turns the PNG into a plain array of numbers, one per byte.
    return { contentType: "image/png", data: [...png], filename: "orvane-app-screenshot.png" };
  }
}

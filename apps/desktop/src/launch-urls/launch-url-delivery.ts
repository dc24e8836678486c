import type { WindowRuntime } from "../windows/window-runtime.ts";
import type { LaunchUrlRules } from "./launch-url-rules.ts";
import { buildDesktopLaunchNavigationPath } from "./navigation-paths.ts";

export interface LaunchUrlDeliveryDeps {
  rules: LaunchUrlRules;
  /** The windows, once the client is ready to show one. */
  getReadyWindows(): Pick<
    WindowRuntime,
    "loadMainWindowStartUrl" | "requestMainWindowNavigation" | "showMainWindow"
  > | null;
}

/** Opens an accepted launch URL in the main window: in place if the workbench is shown there, else by a full load. */
export function createLaunchUrlDelivery({ rules, getReadyWindows }: LaunchUrlDeliveryDeps) {
  let pending: string | null = null;
  /** The launch URL that the page was told to open, but hasn't opened yet. A page that hangs never will. */
  let told: string | null = null;
  return {
    /** The accepted launch URL that the next full load of the page opens. Later loads don't. */
    getPending: () => pending,
    /** The accepted launch URL that no page has opened yet. */
    getUnopened: () => pending ?? told,
    setPending,
    applyResolvedDesktopLaunchStartUrl,
    applyDesktopProtocolLaunchUrl,
  };

  function setPending(startUrl: string | null): void {
    pending = startUrl;
    told = null;
  }

  function applyResolvedDesktopLaunchStartUrl(startUrl: string): void {
    setPending(startUrl);
    const windows = getReadyWindows();
    if (!windows) return;
    if (windows.requestMainWindowNavigation(buildDesktopLaunchNavigationPath(startUrl))) {
      pending = null;
      told = startUrl;
    } else {
      void windows.loadMainWindowStartUrl();
    }
    windows.showMainWindow();
  }

  function applyDesktopProtocolLaunchUrl(rawUrl: string, source: string): boolean {
    const startUrl = rules.resolveDesktopLaunchUrlValue(rawUrl, source);
    if (startUrl) applyResolvedDesktopLaunchStartUrl(startUrl);
    return startUrl !== null;
  }
}

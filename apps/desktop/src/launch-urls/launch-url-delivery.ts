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

/** Brings an accepted launch URL to the main window: in place when the workbench shows, else with its next load. */
export function createLaunchUrlDelivery({ rules, getReadyWindows }: LaunchUrlDeliveryDeps) {
  let pending: string | null = null;
  /** The page has been told, but hasn't moved since. One that hangs never will. */
  let told: string | null = null;
  return {
    /** The accepted launch URL that the next full load opens; it serves one load. */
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

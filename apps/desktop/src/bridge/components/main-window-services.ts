import type { AppScreenshot, DesktopDownloadRequest } from "../contract/shell.ts";
import { answering, missing } from "./operation.ts";

/** Settings, downloads and screenshots for the main window's page. */
export const mainWindowServices = {
  captureMainWindowScreenshot: missing<() => Promise<AppScreenshot>>("Desktop app screenshot capture unavailable."),
  downloadValidatedWorkspaceUrlToDesktop: missing<(request: DesktopDownloadRequest) => Promise<string>>(
    "Desktop downloads unavailable.",
  ),
  ensureSettingsWindow: missing<() => unknown>("Desktop settings unavailable."),
  setSettingsNavigationAvailable: answering<(available: boolean) => void>(undefined),
};

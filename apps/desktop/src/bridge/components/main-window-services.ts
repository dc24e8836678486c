import type { AppScreenshot, DesktopDownloadRequest } from "../contract/shell.ts";
import { answering, missing } from "./operation.ts";

/** What the main runtime does for pages with the main window and the user's desktop. */
export const mainWindowServices = {
  captureMainWindowScreenshot: missing<() => Promise<AppScreenshot>>("Desktop app screenshot capture unavailable."),
  downloadValidatedWorkspaceUrlToDesktop: missing<(request: DesktopDownloadRequest) => Promise<string>>(
    "Desktop downloads unavailable.",
  ),
  ensureSettingsWindow: missing<() => unknown>("Desktop settings unavailable."),
  setSettingsNavigationAvailable: answering<(available: boolean) => void>(undefined),
};

import type { IpcInvokeEvent } from "../../../platform/ipc.ts";
import type { AppScreenshot, DesktopDownloadRequest, TerminalContextMenuChoice } from "../contract/shell.ts";
import { answering, missing } from "./operation.ts";

/** What the main runtime does for pages with the main window and the user's desktop. */
export const mainWindowServices = {
  captureMainWindowScreenshot: missing<() => Promise<AppScreenshot>>("Desktop app screenshot capture unavailable."),
  downloadValidatedWorkspaceUrlToDesktop: missing<(request: DesktopDownloadRequest) => Promise<string>>(
    "Desktop downloads unavailable.",
  ),
  ensureSettingsWindow: missing<() => unknown>("Desktop settings unavailable."),
  /** Whether the URL was a hand-off link of the app's own, which the main window now follows. */
  openDesktopMcpHandoff: answering<(url: unknown) => boolean>(false),
  openValidatedExternalUrlOrThrow: missing<(url: string, source: string) => Promise<void>>(
    "Opening external URLs is unavailable.",
  ),
  setSettingsNavigationAvailable: answering<(available: boolean) => void>(undefined),
  showDesktopTerminalContextMenu: missing<
    (event: IpcInvokeEvent, request: unknown) => Promise<TerminalContextMenuChoice>
  >("Desktop terminal context menu unavailable."),
};

import type { IpcInvokeEvent } from "../../../platform/ipc.ts";
import type { PlatformWebContents } from "../../../platform/web-contents.ts";
import type { PlatformWindow } from "../../../platform/windows.ts";
import type {
  AppScreenshot,
  DesktopDownloadRequest,
  MainWindowReloadDiagnostic,
  TerminalContextMenuChoice,
} from "../contract/shell.ts";
import { answering, missing } from "./operation.ts";

/** The window runtime. */
export const windows = {
  completeMainWindowBeforeCloseFlush:
    answering<(answer: { ok: boolean; requestId: unknown; sender: PlatformWebContents }) => boolean>(false),
  consumeMainWindowReloadDiagnostic: answering<() => MainWindowReloadDiagnostic | null>(null),
  hideDesktopWindow: answering<(window: PlatformWindow | null) => boolean>(false),
  openBillingCheckoutWindow: missing<(request: unknown) => unknown>("Desktop billing checkout window unavailable."),
  reloadWindow: missing<(window: PlatformWindow, options: { ignoreCache: boolean; source: string }) => unknown>(
    "Desktop window reload unavailable.",
  ),
  reportMainWindowRendererPresentationReady: answering<(url: string) => boolean>(false),
  requestDesktopTerminalBellAttention: missing<() => void>("Desktop terminal bell attention unavailable."),
  retryMainWindowLoadFromNavigationOverlay: answering<(sender: PlatformWebContents) => boolean>(false),
  setMainWindowFindBarOpen: answering<(sender: PlatformWebContents, open: boolean) => boolean>(false),
  showMainWindow: missing<() => void>("Desktop main window unavailable."),
};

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

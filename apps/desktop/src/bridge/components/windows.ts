/*
 * Declares the window operations of the bridge in two groups. Those made with `answering` carry a
 * plain value that fits their return type: `false`, null, or a window state that is neither
 * focused nor visible. Those made with `missing` carry a message instead, among them showing the
 * main window and building the chrome state, which depends on the platform and the page's zoom.
 */
import type { PlatformWebContents } from "../../platform/web-contents.ts";
import type { PlatformWindow } from "../../platform/windows.ts";
import type {
  DesktopWindowActivityState,
  DesktopWindowChromeState,
  MainWindowReloadDiagnostic,
} from "../contract/shell.ts";
import { answering, missing } from "./operation.ts";

/**
 * Operations typed `PlatformWindow | null` accept a caller that has no window. `reloadWindow`
 * doesn't, so its caller has to rule out null first.
 */
export const windows = {
  buildDesktopWindowActivityState: answering<(window: PlatformWindow | null) => DesktopWindowActivityState>({
    focused: false,
    visible: false,
  }),
  buildDesktopWindowChromeState: missing<
    (platform: NodeJS.Platform, page: { isDevApp: boolean; zoomFactor: number }) => DesktopWindowChromeState
  >("Desktop window chrome unavailable."),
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

import { fileURLToPath } from "node:url";
import type { IpcInvokeEvent } from "../platform/web-contents.ts";
import type { PlatformWindow } from "../platform/windows.ts";

export interface SenderCheckDeps {
  getMainWindow(): PlatformWindow | null | undefined;
  isAllowedAppUrl(url: string): boolean;
  /** File of the settings window's page. */
  settingsPagePath: string;
}

export type SenderCheck = ReturnType<typeof createSenderCheck>;

/**
 * Tells which page has sent a message. The window alone doesn't tell: during a sign-in, the main window shows other
 * sites' pages, which have the same bridge.
 */
export function createSenderCheck({ getMainWindow, isAllowedAppUrl, settingsPagePath }: SenderCheckDeps) {
  return { isWebApplication, isMainWindowPage, isMainFrame, isSettingsPage };

  /** The web application itself, in the main frame of the main window. */
  function isWebApplication(event: IpcInvokeEvent): boolean {
    return isMainWindowPage(event) && isMainFrame(event) && isAllowedAppUrl(event.senderFrame?.url ?? "");
  }

  /** Any page that the main window shows at the moment, including the boot page and other sites' pages. */
  function isMainWindowPage({ sender }: IpcInvokeEvent): boolean {
    const window = getMainWindow();
    return Boolean(window && !window.isDestroyed() && !sender.isDestroyed() && window.webContents === sender);
  }

  /** Looks at the frame's parent, since Electron may return a different object for the same frame each time. */
  function isMainFrame({ senderFrame }: IpcInvokeEvent): boolean {
    return senderFrame?.parent === null;
  }

  function isSettingsPage(event: IpcInvokeEvent): boolean {
    const url = event.senderFrame?.url;
    return isMainFrame(event) && url?.startsWith("file:") === true && fileURLToPath(url) === settingsPagePath;
  }
}

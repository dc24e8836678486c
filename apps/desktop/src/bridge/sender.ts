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
 * Who is speaking? On its way to an identity provider the main window shows pages of others, with the same bridge in
 * them, so that the window alone says nothing.
 */
export function createSenderCheck({ getMainWindow, isAllowedAppUrl, settingsPagePath }: SenderCheckDeps) {
  return { isWebApplication, isMainWindowPage, isMainFrame, isSettingsPage };

  /** The web application itself, in the main frame of the main window. */
  function isWebApplication(event: IpcInvokeEvent): boolean {
    return isMainWindowPage(event) && isMainFrame(event) && isAllowedAppUrl(event.senderFrame?.url ?? "");
  }

  /** Whatever page the live main window shows at the moment, the boot page and pages of others included. */
  function isMainWindowPage({ sender }: IpcInvokeEvent): boolean {
    const window = getMainWindow();
    return Boolean(window && !window.isDestroyed() && !sender.isDestroyed() && window.webContents === sender);
  }

  /** A frame is known by its place: the shell may give the same frame as another object each time. */
  function isMainFrame({ senderFrame }: IpcInvokeEvent): boolean {
    return senderFrame?.parent === null;
  }

  function isSettingsPage(event: IpcInvokeEvent): boolean {
    const url = event.senderFrame?.url;
    return isMainFrame(event) && url?.startsWith("file:") === true && fileURLToPath(url) === settingsPagePath;
  }
}

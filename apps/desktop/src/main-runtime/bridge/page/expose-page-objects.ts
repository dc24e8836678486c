import { runtimeChannels } from "../contract/runtime.ts";
import { settingsNavigationChannels, terminalSettingsObject } from "../contract/settings.ts";
import { updaterChannels } from "../contract/updater.ts";
import { createDesktopShell } from "./desktop-shell.ts";
import { type PageIpc, pageObject } from "./page-object.ts";

export interface PageBridge {
  /** Puts an object on the page's `window`. */
  expose(name: string, object: object): void;
  ipc: PageIpc;
}

/** Gives a document of the main window everything that the web application knows of the client. */
export function exposePageObjects({ expose, ipc }: PageBridge): void {
  pageObject(settingsNavigationChannels, ipc).reportReady(false);

  expose("desktopTerminalSettings", pageObject(terminalSettingsObject, ipc));
  expose("desktopRuntime", pageObject(runtimeChannels, ipc));
  expose("desktopShell", createDesktopShell(ipc));
  expose("desktopUpdater", pageObject(updaterChannels, ipc));
}

/*
 * Assembles the objects through which a page of the main window reaches the client. Many come
 * straight from channel tables through `pageObject`; others have builders that add checks or state
 * on the page's side. They share one `ipc`. Two of them depend on answers given while the page
 * loads and are left out when the answer is no.
 */
import { authObject } from "../contract/auth.ts";
import { codexTerminalObject } from "../contract/codex-terminal.ts";
import { computerAccessAvailability, computerAccessChannels } from "../contract/computer-access.ts";
import { embeddedIdeObject } from "../contract/embedded-ide.ts";
import { forgebayAgentChannels, forgebayChannels } from "../contract/forgebay.ts";
import { passkeyChannels } from "../contract/passkey.ts";
import { runtimeChannels } from "../contract/runtime.ts";
import { settingsNavigationChannels, terminalSettingsObject } from "../contract/settings.ts";
import { testingAvailability, testingObject } from "../contract/testing.ts";
import { updaterChannels } from "../contract/updater.ts";
import { createCapabilities } from "./capabilities.ts";
import { createDesktopAttachments } from "./desktop-attachments.ts";
import { createDesktopInit } from "./desktop-init.ts";
import { createDesktopOnboarding } from "./desktop-onboarding.ts";
import { createDesktopShell } from "./desktop-shell.ts";
import { type PageIpc, pageObject } from "./page-object.ts";
import { reportTerminalFocus } from "./terminal-focus.ts";
import { unwrap } from "./unwrap.ts";

export interface PageBridge {
  /** The local path behind a file that the user dropped; empty when there is none. */
  getPathForFile(file: File): string;
  ipc: PageIpc;
  window: Window;
}

/** What the web application finds on its `window`. */
export type DesktopPageObjects = ReturnType<typeof createPageObjects>;

/** Creates the objects through which a document of the main window uses the client. Called once, when it loads. */
export function createPageObjects({ getPathForFile, ipc, window }: PageBridge) {
  // Withdraws the settings dialog that the previous document may have offered.
  pageObject(settingsNavigationChannels, ipc).reportReady(false);
  reportTerminalFocus(ipc, window);
  // Asked once and used twice, so the `desktopComputerAccess` object and the `computerAccessV1`
  // capability agree for the life of the document.
  const computerAccess = pageObject(computerAccessAvailability, ipc).isAvailable();
  // Spreading false adds nothing, so an object that is switched off is missing altogether, and the
  // page can test for its key.
  return {
    desktopTerminalSettings: pageObject(terminalSettingsObject, ipc),
    ...(computerAccess && { desktopComputerAccess: createDesktopComputerAccess(ipc) }),
    desktopCodexTerminal: pageObject(codexTerminalObject, ipc),
    desktopRuntime: { ...pageObject(runtimeChannels, ipc), ...createCapabilities(ipc, { computerAccess }) },
    desktopEmbeddedIde: pageObject(embeddedIdeObject, ipc),
    desktopPasskey: pageObject(passkeyChannels, ipc),
    desktopShell: createDesktopShell(ipc),
    desktopAuth: pageObject(authObject, ipc),
    desktopUpdater: pageObject(updaterChannels, ipc),
    desktopForgebay: createDesktopForgebay(ipc),
    desktopOnboarding: createDesktopOnboarding(ipc),
    desktopInit: createDesktopInit(ipc),
    desktopAttachments: createDesktopAttachments(ipc, getPathForFile),
    ...(isTestingEnabled(ipc) && { desktopTesting: pageObject(testingObject, ipc) }),
  };
}

function createDesktopComputerAccess(ipc: PageIpc) {
  const lines = pageObject(computerAccessChannels, ipc);
  // This `setPaused` comes after the spread and so replaces the channel's own. Only an exact true
  // pauses; undefined or 1 is sent as false.
  return { ...lines, setPaused: (paused: unknown) => lines.setPaused(paused === true) };
}

/**
 * The agent channels stay out of the spread, because the raw answer of `refreshAgentAuth` must go
 * through `unwrap` first. The page gets a plain true in its place.
 */
function createDesktopForgebay(ipc: PageIpc) {
  const agents = pageObject(forgebayAgentChannels, ipc);
  const invalid = "Desktop agent auth refresh returned an invalid response.";
  return {
    ...pageObject(forgebayChannels, ipc),
    refreshAgentAuth: async (request: Parameters<typeof agents.refreshAgentAuth>[0]): Promise<true> =>
      unwrap(await agents.refreshAgentAuth(request), () => [true], invalid),
  };
}

function isTestingEnabled(ipc: PageIpc): boolean {
  // A failing question counts as no. Without the catch, the error would end `createPageObjects`
  // and leave the page with none of its objects.
  try {
    return pageObject(testingAvailability, ipc).isEnabled();
  } catch {
    return false;
  }
}

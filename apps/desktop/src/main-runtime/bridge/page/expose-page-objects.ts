/*
 * Builds the objects that the web application finds on its `window`, and exposes them under their
 * `desktop` names. Many come straight from a channel table through `pageObject`; others are
 * wrapped to check arguments or answers. Computer access and testing are exposed only if a
 * question over IPC is answered with yes, so the web application must expect them to be absent.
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
  /** Puts an object on the page's `window`. */
  expose(name: string, object: object): void;
  /**
   * Needed only by `desktopAttachments`.
   */
  getPathForFile(file: File): string;
  ipc: PageIpc;
  window: Window;
}

/** Gives a document of the main window everything that the web application knows of the client. */
export function exposePageObjects({ expose, getPathForFile, ipc, window }: PageBridge): void {
  // The document before this one may have offered a settings dialog of its own.
  pageObject(settingsNavigationChannels, ipc).reportReady(false);
  reportTerminalFocus(ipc, window);
  // These three are built before the first `expose`, so if one of them throws, the page gets none
  // of the objects rather than some.
  const desktopShell = createDesktopShell(ipc);
  const desktopOnboarding = createDesktopOnboarding(ipc);
  const desktopInit = createDesktopInit(ipc);

  expose("desktopTerminalSettings", pageObject(terminalSettingsObject, ipc));
  // Asked once, so that the presence of `desktopComputerAccess` and the capabilities in
  // `desktopRuntime` rest on the same answer.
  const computerAccess = pageObject(computerAccessAvailability, ipc).isAvailable();
  if (computerAccess) expose("desktopComputerAccess", createDesktopComputerAccess(ipc));
  expose("desktopCodexTerminal", pageObject(codexTerminalObject, ipc));
  // The capabilities are spread last and win over a channel of the same name.
  expose("desktopRuntime", { ...pageObject(runtimeChannels, ipc), ...createCapabilities(ipc, { computerAccess }) });
  expose("desktopEmbeddedIde", pageObject(embeddedIdeObject, ipc));
  expose("desktopPasskey", pageObject(passkeyChannels, ipc));
  expose("desktopShell", desktopShell);
  expose("desktopAuth", pageObject(authObject, ipc));
  expose("desktopUpdater", pageObject(updaterChannels, ipc));
  expose("desktopForgebay", createDesktopForgebay(ipc));
  expose("desktopOnboarding", desktopOnboarding);
  expose("desktopInit", desktopInit);
  expose("desktopAttachments", createDesktopAttachments(ipc, getPathForFile));
  if (isTestingEnabled(ipc)) expose("desktopTesting", pageObject(testingObject, ipc));
}

function createDesktopComputerAccess(ipc: PageIpc) {
  const lines = pageObject(computerAccessChannels, ipc);
  // Replaces the plain line from the spread. Only a literal `true` pauses: `1` or "true" is sent
  // as `false`.
  return { ...lines, setPaused: (paused: unknown) => lines.setPaused(paused === true) };
}

function createDesktopForgebay(ipc: PageIpc) {
  const agents = pageObject(forgebayAgentChannels, ipc);
  const invalid = "Desktop agent auth refresh returned an invalid response.";
  return {
    ...pageObject(forgebayChannels, ipc),
    // The request type is taken from the channel, so the two cannot drift apart. The raw answer
    // goes through `unwrap`, and the page is promised no more than `true`.
    refreshAgentAuth: async (request: Parameters<typeof agents.refreshAgentAuth>[0]): Promise<true> =>
      unwrap(await agents.refreshAgentAuth(request), () => [true], invalid),
  };
}

function isTestingEnabled(ipc: PageIpc): boolean {
  try {
    return pageObject(testingAvailability, ipc).isEnabled();
  } catch {
    // A question that throws counts as no, so `exposePageObjects` still ends normally.
    return false;
  }
}

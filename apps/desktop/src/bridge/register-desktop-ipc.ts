/*
 * Puts together the main process's side of the bridge. The given dependencies become one context,
 * which holds the completed components, the sender check and the functions that serve channels and
 * send events; each family's function then gets that context and does its own registration.
 */
import type { PickFiles } from "../foundation/create-file-picker.ts";
import type { DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import type { BridgeContext, BridgePlatform } from "./bridge-context.ts";
import { completeComponents, type SuppliedComponents } from "./components/components.ts";
import { serveAttachments } from "./handlers/attachments.ts";
import { serveAuth } from "./handlers/auth.ts";
import { serveCodexTerminal } from "./handlers/codex-terminal.ts";
import { serveComputerAccess } from "./handlers/computer-access.ts";
import { serveEmbeddedIde } from "./handlers/embedded-ide.ts";
import { serveForgebay } from "./handlers/forgebay.ts";
import { serveInit } from "./handlers/init.ts";
import { serveInitProgress } from "./handlers/init-progress.ts";
import { serveIntegrations } from "./handlers/integrations.ts";
import { serveOnboarding } from "./handlers/onboarding.ts";
import { servePasskey } from "./handlers/passkey.ts";
import { serveRuntime } from "./handlers/runtime.ts";
import { serveSettings } from "./handlers/settings.ts";
import { serveShell } from "./handlers/shell.ts";
import { serveTesting } from "./handlers/testing.ts";
import { serveUpdater } from "./handlers/updater.ts";
import { numberDocuments } from "./number-documents.ts";
import { createEventSender } from "./send-event.ts";
import type { SenderCheck } from "./sender.ts";
import { createChannelServer } from "./serve-channels.ts";
import { createTestingPicks } from "./testing-picks.ts";

export interface DesktopIpcDependencies {
  /** The components that this client has. `components/` has stand-ins for the others. */
  components: SuppliedComponents;
  /**
   * A function, because registration comes before the first window opens: there may be no window
   * yet, and null or undefined says so.
   */
  getMainWindow(): PlatformWindow | null | undefined;
  pickFiles: PickFiles;
  platform: BridgePlatform;
  runtimeProfile: DesktopRuntimeProfile;
  /**
   * The same check guards both directions: requests that come in through `serve` and events that
   * go out through `sendEvent`.
   */
  senders: SenderCheck;
  /**
   * Left out, it is the platform that the process runs on.
   */
  systemPlatform?: NodeJS.Platform;
}

/** Registers the main process's handlers for every family of channels. Call it once, before the first window opens. */
export function registerDesktopIpc({
  components,
  getMainWindow,
  pickFiles,
  platform,
  runtimeProfile,
  senders,
  systemPlatform = process.platform,
}: DesktopIpcDependencies): void {
  // Built once and shared, so that all families work with the same document numbering and testing
  // picks.
  const context: BridgeContext = {
    components: completeComponents(components),
    documentOf: numberDocuments(),
    getMainWindow,
    pickFiles,
    platform,
    sendEvent: createEventSender(senders),
    senders,
    serve: createChannelServer({ ipcMain: platform.ipcMain, senders }),
    systemPlatform,
    testing: createTestingPicks(runtimeProfile),
  };
  // Runs in list order and waits for no promise; if one function throws, the families after it
  // stay unregistered. `families` is declared further down, so a call while this module is still
  // loading would fail.
  for (const serve of families) serve(context);
}

/**
 * A new family must be added here, or nothing calls its function. List none twice: Electron
 * refuses a second `handle` for the same channel.
 */
const families = [
  serveRuntime,
  serveShell,
  serveSettings,
  serveUpdater,
  serveAuth,
  serveIntegrations,
  serveForgebay,
  serveOnboarding,
  serveInit,
  serveInitProgress,
  serveAttachments,
  serveTesting,
  serveCodexTerminal,
  serveEmbeddedIde,
  serveComputerAccess,
  servePasskey,
];

import { dirname } from "node:path";
import type { EmbeddedIde } from "../bridge/components/embedded-ide.ts";
import { createDesktopEmbeddedIdeManager } from "../embedded-ide/create-desktop-embedded-ide-manager.ts";
import { resolveDesktopEmbeddedIdeGatewayPort } from "../embedded-ide/gateway/resolve-desktop-embedded-ide-gateway-port.ts";
import type { DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import type { Platform } from "../platform/platform.ts";
import type { MachineTunnels } from "../ports/tunnel/join-machine-port.ts";
import type { ExternalOpener } from "../security/external-opener.ts";
import type { SettingsRuntime } from "../settings/settings-runtime.ts";
import type { WindowAccess } from "../windows/window-access.ts";
import type { Accounts } from "./create-accounts.ts";
import type { RuntimePart } from "./runtime-parts.ts";

export interface EmbeddedIdeDeps extends MachineTunnels, Pick<WindowAccess, "getMainWindow" | "sendMainWindowEvent"> {
  accounts: Pick<Accounts, "controlPlaneClient">;
  externalOpener: ExternalOpener;
  platform: Pick<Platform, "app" | "dialog" | "session" | "WebContentsView">;
  runtimeProfile: DesktopRuntimeProfile;
  settings: Pick<SettingsRuntime, "resolveCurrentDaemonSocketPath">;
}

/** A machine's web IDE in the main window. */
export function createEmbeddedIde({
  accounts: { controlPlaneClient },
  externalOpener: { openValidatedExternalUrl },
  getMainWindow,
  openProxySocket,
  platform: { app, dialog, session, WebContentsView },
  runtimeProfile,
  sendMainWindowEvent,
  settings,
}: EmbeddedIdeDeps) {
  const manager = createDesktopEmbeddedIdeManager({
    allowDevTools: runtimeProfile === "dev",
    dialog,
    gatewayPort: resolveDesktopEmbeddedIdeGatewayPort(app),
    getMainWindow,
    log: (event, details) => console.info("[desktop-embedded-ide]", event, details),
    onStateChange: (state) => sendMainWindowEvent("desktop-embedded-ide:state-changed", state),
    openProxySocket,
    openValidatedExternalUrl,
    runtimeDirectory: dirname(settings.resolveCurrentDaemonSocketPath()),
    session,
    WebContentsView,
  });
  const { getState: _, ownsWebContents, prepareForQuit, ...operations } = manager;
  /** The user who has opened the IDE last. */
  let owner: Promise<string | null> | null = null;
  const embeddedIde: EmbeddedIde = {
    ...operations,
    show(request) {
      owner = readViewer();
      return manager.show(request);
    },
  };

  return {
    embeddedIde: { ownsWebContents, reload: manager.reload },
    part: {
      bridge: { embeddedIde },
      atQuit: { "desktopEmbeddedIdeManager.prepareForQuit": prepareForQuit },
      onAuthChange: followAccount,
    } satisfies RuntimePart,
  };

  /** Closes an IDE that another account has opened, since it gives access to that account's machines. */
  async function followAccount(): Promise<void> {
    const viewer = await readViewer();
    if (owner && (await owner) !== viewer) await manager.dispose();
  }

  function readViewer(): Promise<string | null> {
    return controlPlaneClient.readStoredViewerUserId().catch(() => null);
  }
}

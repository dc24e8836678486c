import { createForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import { createDesktopCodexTerminalService } from "../codex-terminal/create-desktop-codex-terminal-service.ts";
import { resolveDesktopPtyBridgePath } from "../codex-terminal/resolve-desktop-pty-bridge-path.ts";
import type { Platform } from "../platform/platform.ts";
import type { WindowAccess } from "../windows/window-access.ts";
import type { Accounts } from "./create-accounts.ts";
import type { RuntimePart } from "./runtime-parts.ts";

export interface CodexTerminalDeps extends Pick<WindowAccess, "sendMainWindowEvent"> {
  accounts: Pick<Accounts, "homeDir" | "resolveDesktopAccountScope" | "controlPlaneClient">;
  platform: Pick<Platform, "app">;
}

/** The agents' terminals in the main window. */
export function createCodexTerminal({ accounts, platform: { app }, sendMainWindowEvent }: CodexTerminalDeps) {
  const { homeDir, resolveDesktopAccountScope, controlPlaneClient } = accounts;
  const { isPackaged } = app;
  const { arch, platform, resourcesPath } = process;
  const { keepOnlyOwner, ...codexTerminal } = createDesktopCodexTerminalService({
    accountScopeProvider: resolveDesktopAccountScope,
    controlPlaneClient,
    helperPath: resolveDesktopPtyBridgePath({ appDir: app.getAppPath(), arch, isPackaged, platform, resourcesPath }),
    homeDir,
    isPackaged,
    onEvent: (event) => sendMainWindowEvent("desktop-codex-terminal:event", event),
    resourcesPath,
  });

  return {
    closeCodexTerminals: codexTerminal.closeAll,
    part: {
      bridge: { codexTerminal },
      atQuit: { "desktopCodexTerminalService.closeAll": codexTerminal.closeAll },
      onAuthChange: followAccount,
    } satisfies RuntimePart,
  };

  /** Ends the terminals of other accounts: a terminal gives access to the machines of the account that opened it. */
  async function followAccount(): Promise<void> {
    const viewerUserId = await controlPlaneClient.readStoredViewerUserId();
    await keepOnlyOwner(viewerUserId && createForgebayAccountScope({ viewerUserId }).ownerKey);
  }
}

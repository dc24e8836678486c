import type { DesktopRuntimeProfile } from "../../foundation/runtime-profile.ts";
import type { PlatformWindow } from "../../platform/windows.ts";
import { isAllowedDesktopAppUrl } from "../../security/desktop-security.ts";
import type { BridgeContext, BridgePlatform } from "./bridge-context.ts";
import { completeComponents, type SuppliedComponents } from "./components/components.ts";
import { serveRuntime } from "./handlers/runtime.ts";
import { serveSettings } from "./handlers/settings.ts";
import { serveShell } from "./handlers/shell.ts";
import { serveUpdater } from "./handlers/updater.ts";
import { createSenderCheck } from "./sender.ts";
import { createChannelServer } from "./serve-channels.ts";

export interface DesktopIpcDependencies {
  /** The components that this client has. Requests to others fail and say so. */
  components: SuppliedComponents;
  getMainWindow(): PlatformWindow | null | undefined;
  platform: BridgePlatform;
  runtimeProfile: DesktopRuntimeProfile;
  /** File of the settings window's page, which may read and write settings too. */
  settingsPagePath: string;
  systemPlatform?: NodeJS.Platform;
}

/** Opens every line between the pages and the main process. Called once, before the first window. */
export function registerDesktopIpc({
  components,
  getMainWindow,
  platform,
  runtimeProfile,
  settingsPagePath,
  systemPlatform = process.platform,
}: DesktopIpcDependencies): void {
  const senders = createSenderCheck({
    getMainWindow,
    isAllowedAppUrl: (url) => isAllowedDesktopAppUrl(url, { runtimeProfile }),
    settingsPagePath,
  });
  const context: BridgeContext = {
    components: completeComponents(components),
    platform,
    senders,
    serve: createChannelServer({ ipcMain: platform.ipcMain, senders }),
    systemPlatform,
  };
  serveRuntime(context);
  serveShell(context);
  serveSettings(context);
  serveUpdater(context);
}

/*
 * Bundles what a family of bridge handlers is given, with the platform narrowed to six of its
 * parts.
 */
import type { Platform } from "../../platform/platform.ts";
import type { Components } from "./components/components.ts";
import type { SenderCheck } from "./sender.ts";
import type { ServeChannels } from "./serve-channels.ts";

export type BridgePlatform = Pick<
  Platform,
  "app" | "BrowserWindow" | "dialog" | "ipcMain" | "shell" | "systemPreferences"
>;

/** What each family of handlers works with. */
export interface BridgeContext {
  components: Components;
  platform: BridgePlatform;
  senders: SenderCheck;
  serve: ServeChannels;
  /**
   * The operating system's name, such as "darwin", whereas `platform` holds the shell's APIs.
   */
  systemPlatform: NodeJS.Platform;
}

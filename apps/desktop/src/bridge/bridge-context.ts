import type { PickFiles } from "../foundation/create-file-picker.ts";
import type { Platform } from "../platform/platform.ts";
import type { PlatformWebContents } from "../platform/web-contents.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import type { Components } from "./components/components.ts";
import type { SendEvent } from "./send-event.ts";
import type { SenderCheck } from "./sender.ts";
import type { ServeChannels } from "./serve-channels.ts";
import type { TestingPicks } from "./testing-picks.ts";

export type BridgePlatform = Pick<Platform, "app" | "BrowserWindow" | "ipcMain" | "shell" | "systemPreferences">;

/** Passed to each function that registers handlers. */
export interface BridgeContext {
  components: Components;
  /** The number of a page's current document. It changes when the page loads another one. */
  documentOf(page: PlatformWebContents): number;
  getMainWindow(): PlatformWindow | null | undefined;
  pickFiles: PickFiles;
  platform: BridgePlatform;
  sendEvent: SendEvent;
  senders: SenderCheck;
  serve: ServeChannels;
  systemPlatform: NodeJS.Platform;
  testing: TestingPicks;
}

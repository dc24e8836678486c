import type { Platform } from "../../../../apps/desktop/src/platform/platform.ts";
import type { EditCommand } from "./browser-host.ts";
import type { WebContents } from "./contents/web-contents.ts";
import type { Window } from "./window/window.ts";

type BrowserPlatform = Pick<
  Platform,
  "BrowserWindow" | "WebContentsView" | "ipcMain" | "net" | "session" | "webContents"
>;

/** Electron's windows, pages and sessions on the system's Chromium. */
export interface Browser extends BrowserPlatform {
  /** Starts Chromium. Windows can be created before this resolves: what they do waits for Chromium. */
  launch(options: LaunchOptions): Promise<void>;
  /** Ends Chromium with all its processes, without asking any page. */
  close(): Promise<void>;
  /** Also serves Chromium's debugging protocol at this port, for clients that set the port only after the launch. */
  openDebuggingPort(port: number): Promise<void>;
  /** Asks every window to close, before the app quits. Resolves to false as soon as one refuses. */
  closeAllWindows(): Promise<boolean>;
  /** What pages see as `prefers-color-scheme`. */
  setColorScheme(scheme: "dark" | "light"): void;
  /** The address of the page's inspector; null if there is no such page. Throws unless debuggers are allowed. */
  inspectorUrl(webContentsId: number): Promise<string | null>;
  /** PNG of a window: its page with the visible views laid over it. */
  picture(windowId: number): Promise<Buffer>;
  readonly input: BrowserInput;
  /** Stands in for the system's default browser: links that lead out of the client open there. */
  readonly personal: PersonalBrowser;
}

export interface PersonalBrowser {
  open(url: string): void;
  windows(): Window[];
  /** The page that has the keyboard focus; null while the client has it. */
  focusedPage(): WebContents | null;
  /** Gives the keyboard focus back to the client's window that was used last. */
  leave(): void;
}

export interface LaunchOptions {
  /** Holds cookies and storage of the default session; Chromium creates it. */
  profileDir: string;
  /** Also opens Chromium to debuggers. Anyone on this computer can then drive its pages and read their secrets. */
  allowDebuggers?: boolean;
  /** Default: a free port. */
  debuggingPort?: number;
  /** More switches for Chromium, as `--name` or `--name=value`. */
  switches?: string[];
}

/** Real input for a page, given by the id of its web contents. */
export interface BrowserInput {
  /** A right click raises "context-menu", whose listener may pop up a menu. */
  click(
    id: number,
    at: { x: number; y: number },
    options?: { button?: "left" | "right"; count?: number },
  ): Promise<void>;
  type(id: number, text: string): Promise<void>;
  /**
   * Keys as in "Control+Shift+V" or "Enter". Raises "before-input-event" first. Resolves to true when neither its
   * listeners nor the page took the key, so that a menu's accelerator may.
   */
  press(id: number, keys: string): Promise<boolean>;
  drop(id: number, at: { x: number; y: number }, paths: string[]): Promise<void>;
  edit(id: number, command: EditCommand): Promise<void>;
}

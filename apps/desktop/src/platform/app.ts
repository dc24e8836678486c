/*
 * Describes the part of Electron's `app` object that covers start, quitting, single-instance
 * locking and the dock. `AppEvents` maps each event name to its listener's arguments, and `Listen`
 * turns that map into the overloads of `on`, `once` and `removeListener`.
 */
import type { Listen, PlatformEvent } from "./events.ts";
import type { PlatformImage } from "./images.ts";
import type { PlatformSession } from "./session.ts";
import type { PlatformWebContents } from "./web-contents.ts";
import type { PlatformWindow } from "./windows.ts";

export type AppPathName = "appData" | "downloads" | "home" | "logs" | "temp" | "userData";

export interface AppEvents {
  activate: [];
  "before-quit": [event: PlatformEvent];
  "browser-window-focus": [event: PlatformEvent, window: PlatformWindow];
  "open-url": [event: PlatformEvent, url: string];
  quit: [event: PlatformEvent, exitCode: number];
  "second-instance": [event: PlatformEvent, argv: string[], workingDirectory: string, newcomer: unknown];
  "session-created": [session: PlatformSession];
  "web-contents-created": [event: PlatformEvent, contents: PlatformWebContents];
  "will-quit": [event: PlatformEvent];
  "window-all-closed": [];
}

export interface PlatformApp {
  readonly isPackaged: boolean;
  /**
   * Chromium reads many switches at its start, so they have to be appended before the app is
   * ready.
   */
  readonly commandLine: { appendSwitch(name: string, value?: string): void; hasSwitch(name: string): boolean };
  /** macOS only. */
  readonly dock?: PlatformDock;

  getAppPath(): string;
  getName(): string;
  setName(name: string): void;
  getPath(name: AppPathName): string;
  getVersion(): string;
  isReady(): boolean;
  whenReady(): Promise<void>;

  quit(): void;
  /**
   * Ends the app without `before-quit` and `will-quit`, unlike `quit`, so cleanup in those
   * listeners doesn't run.
   */
  exit(exitCode?: number): void;
  /**
   * Only arranges the new start: the running instance goes on until `quit` or `exit` is called.
   */
  relaunch(options?: { args?: string[]; execPath?: string }): void;
  /** If another instance holds the lock, that instance receives `newcomer`, and this returns false. */
  requestSingleInstanceLock(newcomer?: Record<string, unknown>): boolean;
  releaseSingleInstanceLock(): void;

  setAsDefaultProtocolClient(protocol: string, path?: string, args?: string[]): boolean;
  setBadgeCount(count?: number): boolean;

  on: Listen<AppEvents>;
  once: Listen<AppEvents>;
  /**
   * Takes the same function object that was registered; an equal-looking new one removes nothing.
   */
  removeListener: Listen<AppEvents>;
}

export interface PlatformDock {
  bounce(type?: "critical" | "informational"): number;
  cancelBounce(id: number): void;
  setBadge(text: string): void;
  setIcon(image: PlatformImage | string): void;
}

/*
 * Types for Electron's access to the operating system: theme, power, encryption, displays, the
 * shell and child processes. Much of it comes in pairs that depend on each other, such as starting
 * and stopping a power blocker or encrypting and decrypting a text.
 */
import type { Listen, Rectangle } from "./events.ts";

export interface PlatformNativeTheme {
  readonly shouldUseDarkColors: boolean;
  /**
   * Setting this also changes `shouldUseDarkColors`; `system` follows the operating system again.
   */
  themeSource: "dark" | "light" | "system";
  on: Listen<{ updated: [] }>;
}

export interface PowerEvents {
  "lock-screen": [];
  resume: [];
  suspend: [];
  "unlock-screen": [];
}

export interface PlatformPowerMonitor {
  /**
   * The threshold is in seconds, as is the idle time below.
   */
  getSystemIdleState(idleThreshold: number): "active" | "idle" | "locked" | "unknown";
  getSystemIdleTime(): number;
  on: Listen<PowerEvents>;
  removeListener: Listen<PowerEvents>;
}

export interface PlatformPowerSaveBlocker {
  /**
   * Keep the returned id, as `stop` needs it to end this blocker.
   */
  start(type: "prevent-app-suspension" | "prevent-display-sleep"): number;
  stop(id: number): void;
}

export interface PlatformSafeStorage {
  /**
   * Ask this first, since `encryptString` throws when encryption is unavailable.
   */
  isEncryptionAvailable(): boolean;
  encryptString(text: string): Buffer;
  decryptString(encrypted: Buffer): string;
  encryptStringAsync(text: string): Promise<Buffer>;
  decryptStringAsync(encrypted: Buffer): Promise<{ result: string }>;
}

export interface PlatformDisplay {
  readonly id: number;
  readonly bounds: Rectangle;
  /**
   * The part of `bounds` that the taskbar, dock or menu bar leaves free.
   */
  readonly workArea: Rectangle;
}

export interface PlatformScreen {
  getAllDisplays(): PlatformDisplay[];
  getDisplayMatching(rect: Rectangle): PlatformDisplay;
  getPrimaryDisplay(): PlatformDisplay;
}

export interface PlatformShell {
  beep(): void;
  openExternal(url: string): Promise<void>;
  /**
   * Doesn't reject when opening fails: it resolves to the error message.
   */
  openPath(path: string): Promise<string>;
  showItemInFolder(path: string): void;
}

export interface PlatformSystemPreferences {
  /** macOS only. */
  askForMediaAccess(mediaType: "camera" | "microphone"): Promise<boolean>;
}

export interface PlatformUtilityProcessChild {
  kill(): boolean;
  /**
   * A message sent by the child through its `PlatformParentPort` arrives here directly, whereas
   * the child receives an event with the message in `data`.
   */
  on: Listen<{ exit: [code: number]; message: [message: unknown] }>;
  postMessage(message: unknown): void;
}

export interface PlatformUtilityProcess {
  fork(modulePath: string, args?: string[], options?: { serviceName?: string }): PlatformUtilityProcessChild;
}

/** `process.parentPort` of a utility process. */
export interface PlatformParentPort {
  on: Listen<{ message: [event: { data: unknown }] }>;
  postMessage(message: unknown): void;
}

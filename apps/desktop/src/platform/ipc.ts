import type { PlatformFrame, PlatformWebContents } from "./web-contents.ts";

/** A request from a page: who asks, and from which of its frames. */
export interface IpcInvokeEvent {
  readonly sender: PlatformWebContents;
  readonly senderFrame: PlatformFrame | null;
}

export interface IpcMessageEvent extends IpcInvokeEvent {
  /** The answer to a synchronous request. */
  returnValue: unknown;
}

export interface PlatformIpcScope {
  handle(channel: string, listener: (event: IpcInvokeEvent, ...args: unknown[]) => unknown): void;
  removeHandler(channel: string): void;
  on(channel: string, listener: (event: IpcMessageEvent, ...args: unknown[]) => void): unknown;
  removeListener(channel: string, listener: (event: IpcMessageEvent, ...args: unknown[]) => void): unknown;
}

export type PlatformIpcMain = PlatformIpcScope;

/*
 * Keeps the request handlers and message listeners of one scope. A channel has at most one
 * handler, whose result answers an `invoke`, but any number of listeners.
 */
import { EventEmitter } from "node:events";
import type {
  IpcInvokeEvent,
  IpcMessageEvent,
  PlatformIpcScope,
} from "../../../../../apps/desktop/src/platform/web-contents.ts";

type InvokeHandler = (event: IpcInvokeEvent, ...args: unknown[]) => unknown;

/** Handlers of one page, or of all pages. */
export interface IpcScope extends PlatformIpcScope {
  /**
   * Undefined lets the caller try its next scope, so a page's own handler can precede a general
   * one.
   */
  handler(channel: string): InvokeHandler | undefined;
  /** False when nobody listens. */
  emit(channel: string, event: IpcMessageEvent, ...args: unknown[]): boolean;
}

export function createIpcScope(): IpcScope {
  const handlers = new Map<string, InvokeHandler>();
  const messages = new EventEmitter();
  // A client registers as many channels and listeners as it needs.
  messages.setMaxListeners(0);
  return {
    handle: (channel, listener) => {
      // A second handler never replaces the first, which has to be removed before.
      if (handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`);
      handlers.set(channel, listener);
    },
    removeHandler: (channel) => void handlers.delete(channel),
    on: (channel, listener) => messages.on(channel, listener),
    removeListener: (channel, listener) => messages.removeListener(channel, listener),
    handler: (channel) => handlers.get(channel),
    emit: (channel, event, ...args) => messages.emit(channel, event, ...args),
  };
}

import { DESKTOP_APP_PROTOCOL } from "../foundation/app-identity.ts";
import type { PlatformApp } from "../platform/app.ts";

export interface ProtocolUrlQueue {
  /** URLs that arrived before a handler was set, in order and exactly as received. */
  readonly pending: string[];
  /** Sends all later URLs straight to the handler. The caller has to handle those in `pending` in the same step. */
  setHandler(handler: (url: string) => void): void;
}

/** Receives links on the client's own scheme from the start of the process, before the runtime exists. */
export function createProtocolUrlQueue(app: Pick<PlatformApp, "on">): ProtocolUrlQueue {
  const pending: string[] = [];
  let handler: ((url: string) => void) | null = null;

  app.on("open-url", (event, url) => {
    if (!isDesktopAppProtocolUrlCandidate(url)) return;
    event.preventDefault();
    if (handler) handler(url);
    else pending.push(url);
  });

  return {
    pending,
    setHandler(next) {
      handler = next;
    },
  };
}

export function isDesktopAppProtocolUrlCandidate(value: unknown): value is string {
  return typeof value === "string" && value.trim().toLowerCase().startsWith(DESKTOP_APP_PROTOCOL);
}

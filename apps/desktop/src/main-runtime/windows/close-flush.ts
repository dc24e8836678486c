import { LOG_TAG } from "../../foundation/log-tag.ts";
import type { PlatformWebContents } from "../../platform/web-contents.ts";
import type { PlatformWindow } from "../../platform/windows.ts";
import { describeBlockedDesktopUrl } from "../../security/desktop-security.ts";
import { getWindowUrl } from "./window-queries.ts";

const TIMEOUT_MS = 3_000;

interface FlushResult {
  ok: boolean;
  reason: "ack" | "send_failed" | "timeout" | "window_unavailable";
}

/** Gives the page, and the settings window that goes with it, a chance to save pending work before the window goes. */
export interface CloseFlush {
  /** Ends with the window destroyed, whatever the page answered. */
  destroyAfterFlush(window: PlatformWindow): Promise<void>;
  /** The page's answer; refused unless it comes from the page that was asked. */
  complete(answer: { ok: boolean; requestId: unknown; sender: PlatformWebContents }): boolean;
}

export function createCloseFlush({ finishSettings }: { finishSettings(): Promise<unknown> }): CloseFlush {
  const pending = new Map<unknown, { page: PlatformWebContents; settle(result: FlushResult): void }>();
  let nextRequestId = 1;

  return {
    async destroyAfterFlush(window) {
      const [{ ok, reason }] = await Promise.all([flush(window), finishSettings()]);
      const url = describeBlockedDesktopUrl(getWindowUrl(window));
      console.info(LOG_TAG, "main window close flush finished", { ok, reason, url });
      if (!window.isDestroyed()) window.destroy();
    },
    complete({ ok, requestId, sender }) {
      const request = pending.get(requestId);
      if (request?.page !== sender) return false;
      pending.delete(requestId);
      request.settle({ ok: ok === true, reason: "ack" });
      return true;
    },
  };

  async function flush(window: PlatformWindow): Promise<FlushResult> {
    if (window.isDestroyed()) return { ok: false, reason: "window_unavailable" };
    const requestId = String(nextRequestId++);
    const { promise, resolve } = Promise.withResolvers<FlushResult>();
    const timeout = setTimeout(() => {
      const url = describeBlockedDesktopUrl(getWindowUrl(window));
      console.warn(LOG_TAG, "main window close flush timed out", { requestId, url });
      resolve({ ok: false, reason: "timeout" });
    }, TIMEOUT_MS).unref();
    pending.set(requestId, { page: window.webContents, settle: resolve });
    // Whatever it had to save went with its process.
    window.webContents.once("render-process-gone", () => resolve({ ok: false, reason: "window_unavailable" }));
    try {
      window.webContents.send("desktop-shell:flush-before-close-request", { requestId });
    } catch {
      resolve({ ok: false, reason: "send_failed" });
    }
    const result = await promise;
    clearTimeout(timeout);
    pending.delete(requestId);
    return result;
  }
}

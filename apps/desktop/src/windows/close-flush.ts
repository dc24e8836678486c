import { TIMED_OUT, within } from "@orvane/forgebay-core/time-limit";
import type { PlatformWebContents } from "../platform/web-contents.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import { describeBlockedDesktopUrl } from "../security/desktop-security.ts";
import { LOG_TAG } from "./log-tag.ts";
import type { MainWindowState } from "./main-window-state.ts";
import { getNextUrl } from "./page-progress.ts";
import { getWindowUrl } from "./window-queries.ts";

const TIMEOUT_MS = 3_000;
/** For a page that is navigating away: it may not get the request any more. */
const LEAVING_TIMEOUT_MS = 500;
/** How long to wait for the settings to be saved. A quit that installs an update is forced to end soon after this. */
const SETTINGS_TIMEOUT_MS = 6_000;

interface FlushResult {
  ok: boolean;
  reason: "ack" | "nothing_to_save" | "send_failed" | "timeout" | "window_unavailable";
}

/** Lets the page, and the settings window that closes with it, save pending work before the main window goes. */
export interface CloseFlush {
  /**
   * Destroys the window once the page has answered or its time is up. The window stays only if someone has asked for it
   * again meanwhile and the client isn't quitting.
   */
  destroyAfterFlush(window: PlatformWindow): Promise<void>;
  /** Takes the page's answer. False, with no effect, unless it comes from the page that was asked. */
  complete(answer: { ok: boolean; requestId: unknown; sender: PlatformWebContents }): boolean;
}

export function createCloseFlush({
  finishSettings,
  isQuitting,
  showsWebApplication,
  state,
}: {
  finishSettings(): Promise<unknown>;
  isQuitting(): boolean;
  showsWebApplication(): boolean;
  state: MainWindowState;
}): CloseFlush {
  const pending = new Map<unknown, { page: PlatformWebContents; settle(result: FlushResult): void }>();
  let nextRequestId = 1;

  return {
    async destroyAfterFlush(window) {
      state.isWantedAgain = false;
      const [{ ok, reason }] = await Promise.all([flush(window), within(finishSettings(), SETTINGS_TIMEOUT_MS)]);
      const url = describeBlockedDesktopUrl(getWindowUrl(window));
      console.info(LOG_TAG, "main window close flush finished", { ok, reason, url });
      if (state.isWantedAgain && !isQuitting()) console.info(LOG_TAG, "main window kept for a new request", { url });
      else if (!window.isDestroyed()) window.destroy();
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
    if (!showsWebApplication()) return { ok: true, reason: "nothing_to_save" };
    const page = window.webContents;
    const requestId = String(nextRequestId++);
    const { promise, resolve: settle } = Promise.withResolvers<FlushResult>();
    const ask = () => {
      try {
        page.send("desktop-shell:flush-before-close-request", { requestId });
      } catch {
        settle({ ok: false, reason: "send_failed" });
      }
    };
    // Gives up when the page's process or document is gone, since its unsaved work is lost, too.
    const giveUp = () => settle({ ok: false, reason: "window_unavailable" });
    pending.set(requestId, { page, settle });
    page.once("render-process-gone", giveUp);
    page.once("did-navigate", giveUp);
    // A document that is still loading may start to listen only at this event, so it's asked again then.
    page.once("dom-ready", ask);
    ask();
    const result = await within(promise, getNextUrl(state) === null ? TIMEOUT_MS : LEAVING_TIMEOUT_MS);
    pending.delete(requestId);
    page.removeListener("render-process-gone", giveUp);
    page.removeListener("did-navigate", giveUp);
    page.removeListener("dom-ready", ask);
    if (result !== TIMED_OUT) return result;
    const url = describeBlockedDesktopUrl(getWindowUrl(window));
    console.warn(LOG_TAG, "main window close flush timed out", { requestId, url });
    return { ok: false, reason: "timeout" };
  }
}

import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { TIMED_OUT, within } from "@orvane/forgebay-core/time-limit";
import type { PlatformWindow } from "../platform/windows.ts";
import { LOG_TAG } from "./log-tag.ts";
import { getUsableMainWindow, type MainWindowState } from "./main-window-state.ts";
import { getWindowUrl, isWindowLoadingMainFrame } from "./window-queries.ts";

const INTERVAL_MS = 5_000;
// A page that is busy for some seconds, say with a long thread, answers late and needs no help.
const TIMEOUT_MS = 15_000;

/** Runs in the page. */
const HAS_RENDERED_ROOT = `(document.getElementById("root")?.childElementCount ?? 0) > 0`;

export interface RendererHealthCheck {
  /** Call when the page has presented itself: its time to settle begins now. */
  start(): void;
  /** Starts the check again after a navigation that has ended without a document. */
  resume(): void;
  stop(): void;
}

/** Finds a page that hangs or has lost its content while the user looks at it. */
export function createRendererHealthCheck({
  graceMs,
  isBootPageUrl,
  onUnhealthy,
  state,
}: {
  graceMs: number;
  isBootPageUrl(url: string): boolean;
  onUnhealthy(reason: string): void;
  state: MainWindowState;
}): RendererHealthCheck {
  let interval: NodeJS.Timeout | undefined;
  let inFlight = false;
  // Increased at each start and stop, so that answers from before are ignored.
  let generation = 0;

  return {
    start,
    resume() {
      if (!interval) start();
    },
    stop,
  };

  function start(): void {
    stop();
    const presentedAtMs = Date.now();
    interval = setInterval(() => {
      if (!inFlight && Date.now() - presentedAtMs >= graceMs) void check();
    }, INTERVAL_MS).unref();
  }

  function stop(): void {
    clearInterval(interval);
    interval = undefined;
    inFlight = false;
    generation += 1;
  }

  async function check(): Promise<void> {
    const window = getUsableMainWindow(state);
    if (!window || !isWatched(window) || isBootPageUrl(getWindowUrl(window))) return;
    inFlight = true;
    const asked = generation;
    const startedAtMs = Date.now();
    const answer = await askPage(window);
    if (asked !== generation || window.isDestroyed()) return;
    inFlight = false;

    if (answer === "timeout") {
      console.warn(LOG_TAG, "renderer health check timed out", {
        elapsedMs: Date.now() - startedAtMs,
        focused: window.isFocused(),
        visible: window.isVisible(),
        minimized: window.isMinimized(),
        loading: isWindowLoadingMainFrame(window),
      });
      // The window may have been minimised, or its page sent elsewhere, while the check waited.
      if (isWatched(window)) onUnhealthy("renderer health check timed out");
    } else if (answer !== "healthy") {
      onUnhealthy(answer);
    }
  }
}

/** Whether the page has to answer: a hidden one slows its timers and puts off painting, so silence means nothing. */
function isWatched(window: PlatformWindow): boolean {
  return window.isVisible() && !window.isMinimized() && !isWindowLoadingMainFrame(window);
}

/** "healthy", "timeout", or what is wrong with the page. */
async function askPage(window: PlatformWindow): Promise<string> {
  try {
    const rendered = await within(window.webContents.executeJavaScript(HAS_RENDERED_ROOT), TIMEOUT_MS);
    if (rendered === TIMED_OUT) return "timeout";
    return rendered === true ? "healthy" : "renderer DOM is empty";
  } catch (error) {
    return errorMessage(error) || "unknown health check error";
  }
}

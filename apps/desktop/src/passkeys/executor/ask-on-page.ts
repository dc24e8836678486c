import { describeLoadFailure } from "../../foundation/describe-load-failure.ts";
import type { PlatformWindow } from "../../platform/windows.ts";
import { askInWindow, BUTTON_DELAY_MS } from "../../question-windows/question-window.ts";

/** The page failed to load, and its window was never shown. */
export class PageLoadError extends Error {}

/** Shows a page as soon as it is loaded, and resolves to its script's value. The window is closed afterwards. */
export function askOnPage(
  window: PlatformWindow,
  question: { script: string; signal: AbortSignal | undefined; url: string; whenClosed: unknown },
): Promise<unknown> {
  const { script, signal, url, whenClosed } = question;
  return askInWindow(window, { ask, signal, whenClosed });

  async function ask(): Promise<unknown> {
    const failure = await window.loadURL(url).then(() => null, describeLoadFailure);
    // The signal may have fired before anyone listened.
    if (signal?.aborted || window.isDestroyed()) return whenClosed;
    if (failure !== null) throw new PageLoadError(failure);
    window.show();
    window.focus();
    // Runs without user activation, so that only the person's click can start anything.
    return window.webContents.executeJavaScript(`(${holdClicks})(${BUTTON_DELAY_MS}); ${script}`, false);
  }
}

/** Runs in the page. Ignores early clicks: a machine can open the window just as the person clicks something else. */
function holdClicks(delayMs: number): void {
  const readyAt = performance.now() + delayMs;
  const hold = (event: Event) => event.timeStamp < readyAt && event.stopImmediatePropagation();
  addEventListener("click", hold, true);
  setTimeout(() => document.body.classList.remove("arming"), delayMs);
}

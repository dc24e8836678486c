import { describeLoadFailure } from "../../foundation/describe-load-failure.ts";
import type { PlatformWindow } from "../../platform/windows.ts";
import { askInWindow } from "../../question-windows/question-window.ts";

/** The page didn't come, which its window has then never shown. */
export class PageLoadError extends Error {}

/** Shows a page as soon as it is loaded, and gives its script's value. The window is gone afterwards. */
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
    // Without a gesture of its own: only the person's click can start anything.
    return window.webContents.executeJavaScript(script, false);
  }
}

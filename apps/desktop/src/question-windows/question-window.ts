import type { PlatformWindow, PlatformWindowClass, WindowOptions } from "../platform/windows.ts";
import { guardLocalPage } from "../security/guard-local-page.ts";
import { SANDBOXED_PAGE } from "../security/sandboxed-page.ts";

/** How long a page must have stood as it is before a click on it counts. */
export const BUTTON_DELAY_MS = 500;

export interface QuestionWindowOptions extends Omit<WindowOptions, "parent" | "webPreferences"> {
  dark: boolean;
  parent: PlatformWindow | null;
  /** Names the page's session; without one the page is in the client's own. */
  partition?: string;
}

/**
 * A small window for one question, which nobody sees yet. Its page leads nowhere and opens nothing. With a frame, Escape
 * closes it like the frame's own button.
 */
export function createQuestionWindow(
  BrowserWindow: PlatformWindowClass,
  { dark, parent, partition, ...options }: QuestionWindowOptions,
): PlatformWindow {
  const window = new BrowserWindow({
    ...options,
    ...(parent && { parent }),
    autoHideMenuBar: true,
    backgroundColor: dark ? "#18181b" : "#ffffff",
    fullscreenable: false,
    maximizable: false,
    minimizable: false,
    resizable: false,
    show: false,
    webPreferences: {
      ...SANDBOXED_PAGE,
      ...(partition && { partition }),
      allowRunningInsecureContent: false,
      webSecurity: true,
      webviewTag: false,
    },
  });
  guardLocalPage(window.webContents);
  window.webContents.on("will-attach-webview", (event) => event.preventDefault());
  if (options.frame !== false) closeOnEscape(window);
  return window;
}

function closeOnEscape(window: PlatformWindow): void {
  let shownAt = 0;
  window.on("show", () => {
    shownAt = performance.now();
  });
  window.webContents.on("before-input-event", (event, { key, type }) => {
    // A key that follows closely was meant for what had the focus before.
    if (type !== "keyDown" || key !== "Escape" || performance.now() < shownAt + BUTTON_DELAY_MS) return;
    event.preventDefault();
    window.close();
  });
}

/**
 * Gives what `ask` finds out, or `whenClosed` when the window goes first, be it the person's doing or the signal's. The
 * window is gone afterwards.
 */
export async function askInWindow<Answer>(
  window: PlatformWindow,
  { ask, signal, whenClosed }: { ask(): Promise<Answer>; signal: AbortSignal | undefined; whenClosed: Answer },
): Promise<Answer> {
  const ended = Promise.withResolvers<Answer>();
  window.once("closed", () => ended.resolve(whenClosed));
  window.webContents.once("render-process-gone", (_event, { reason }) =>
    ended.reject(new Error(`The page has ended: ${reason}.`)),
  );
  const close = () => {
    if (!window.isDestroyed()) window.destroy();
  };
  signal?.addEventListener("abort", close);
  try {
    return await Promise.race([ended.promise, ask()]);
  } finally {
    signal?.removeEventListener("abort", close);
    close();
  }
}

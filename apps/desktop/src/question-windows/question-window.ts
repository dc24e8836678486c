import type { PlatformWindow, PlatformWindowClass, WindowOptions } from "../platform/windows.ts";
import { guardLocalPage } from "../security/guard-local-page.ts";
import { SANDBOXED_PAGE } from "../security/sandboxed-page.ts";

/** How long a page must have been shown unchanged before a click on it counts. */
export const BUTTON_DELAY_MS = 500;

export interface QuestionWindowOptions extends Omit<WindowOptions, "parent" | "webPreferences"> {
  dark: boolean;
  parent: PlatformWindow | null;
  /** The name of a session for this page. Without it, the page uses the client's own session. */
  partition?: string;
}

/**
 * A small window for one question, hidden at first. Its page can't navigate or open windows. With a frame, Escape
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
    // A key pressed right after the window appears was meant for what had the focus before.
    if (type !== "keyDown" || key !== "Escape" || performance.now() < shownAt + BUTTON_DELAY_MS) return;
    event.preventDefault();
    window.close();
  });
}

/**
 * Resolves to the result of `ask`, or to `whenClosed` if the person or the signal closes the window first. The window
 * is closed afterwards.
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

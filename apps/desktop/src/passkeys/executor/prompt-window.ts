import { describeLoadFailure } from "../../main-runtime/windows/describe-load-failure.ts";
import { guardLocalPage } from "../../main-runtime/windows/guard-local-page.ts";
import type { PlatformWindow, PlatformWindowClass } from "../../platform/windows.ts";
import { backgroundColor } from "../pages/build-page.ts";

const PASSKEY_WINDOW_WIDTH = 500;

export interface PromptWindowDeps {
  BrowserWindow: PlatformWindowClass;
  getParentWindow(): PlatformWindow | null;
}

export interface PromptWindowLook {
  dark: boolean;
  height: number;
  title: string;
  /** Names the page's session; without one the page is in the client's own. */
  partition?: string;
}

/** A small window for one question, which nobody sees yet. */
export function createPromptWindow(
  { BrowserWindow, getParentWindow }: PromptWindowDeps,
  { dark, partition, ...look }: PromptWindowLook,
): PlatformWindow {
  const parent = getParentWindow();
  // It would stay out of sight together with its parent.
  const hasParent = parent && !parent.isDestroyed() && parent.isVisible() && !parent.isMinimized();
  const window = new BrowserWindow({
    ...look,
    width: PASSKEY_WINDOW_WIDTH,
    ...(hasParent && { parent }),
    autoHideMenuBar: true,
    backgroundColor: backgroundColor(dark),
    fullscreenable: false,
    maximizable: false,
    minimizable: false,
    resizable: false,
    show: false,
    webPreferences: {
      ...(partition && { partition }),
      allowRunningInsecureContent: false,
      contextIsolation: true,
      nodeIntegration: false,
      sandbox: true,
      webSecurity: true,
      webviewTag: false,
    },
  });
  guardLocalPage(window.webContents);
  window.webContents.on("will-attach-webview", (event) => event.preventDefault());
  return window;
}

/** The page didn't come, which its window has then never shown. */
export class PageLoadError extends Error {}

/** Shows a page as soon as it is loaded, and gives its script's value. The window is gone afterwards. */
export async function askInWindow(
  window: PlatformWindow,
  question: {
    script: string;
    signal: AbortSignal | undefined;
    url: string;
    /** The answer when the window goes first, be it the person's doing or the signal's. */
    whenClosed: unknown;
  },
): Promise<unknown> {
  const { script, signal, url, whenClosed } = question;
  const ended = Promise.withResolvers<unknown>();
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

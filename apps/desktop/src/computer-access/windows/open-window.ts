import { withTimeout } from "@orvane/forgebay-core/time-limit";
import { describeLoadFailure } from "../../foundation/describe-load-failure.ts";
import type { PlatformApp } from "../../platform/app.ts";
import type { PlatformWindow, PlatformWindowClass } from "../../platform/windows.ts";
import { placeQuestion } from "../../question-windows/place-question.ts";
import { askInWindow, createQuestionWindow } from "../../question-windows/question-window.ts";
import { appWindowInUse, waitForAppWindow } from "./app-window-in-use.ts";
import { followComposer } from "./follow-composer.ts";
import { leadKeyboard } from "./lead-keyboard.ts";
import { createPageControls, INITIAL_SIZE, placeWindow } from "./page-controls.ts";
import { watchSurroundings } from "./watch-surroundings.ts";

export interface PageWindow {
  title: string;
  /** The page's complete HTML. */
  document: string;
  signal?: AbortSignal | undefined;
  /** Whether the window takes the keyboard when it comes up. */
  focus: boolean;
  /** Whether this is the approval card. It opens only once the person works in the main window, and belongs to it. */
  card?: boolean;
  /** Called when the page has loaded, before the window is shown. */
  onLoaded?(window: PlatformWindow): void;
}

export interface WindowOpenerDeps {
  app: Pick<PlatformApp, "on" | "removeListener">;
  BrowserWindow: PlatformWindowClass;
  getParentWindow(): PlatformWindow | null;
  isDark(): boolean;
  log(message: string): void;
}

const START_LIMIT_MS = 20_000;

export function createWindowOpener({ app, BrowserWindow, getParentWindow, isDark, log }: WindowOpenerDeps) {
  return openWindow;

  /** What the person chose on the page; null if the window closed without an answer. Rejects if the window failed. */
  async function openWindow({ card = false, document, focus, onLoaded, signal, title }: PageWindow): Promise<unknown> {
    const parent = card ? await waitForAppWindow(app, getParentWindow, signal) : appWindowInUse(getParentWindow);
    if (signal?.aborted || (card && !parent)) return null;

    const main = findMainWindow();
    // Questions have the main window's zoom, and aren't wider than it.
    const bounds = main?.getBounds();
    const zoomFactor = main?.webContents.zoomFactor ?? 1;
    const look = {
      ...INITIAL_SIZE,
      dark: isDark(),
      parent,
      title,
      ...(card && { frame: false, acceptFirstMouse: true }),
    };
    const window = createQuestionWindow(BrowserWindow, look);
    const controls = createPageControls(window);
    const following = card && parent ? followComposer(window, parent, controls) : null;
    const stopWatching = watchSurroundings({ app, parent, window, onChange: () => controls.arm().catch(() => {}) });
    const stopLeading = main && !focus ? leadKeyboard(main, window) : null;

    try {
      return await askInWindow(window, { ask, signal, whenClosed: null });
    } catch (error) {
      log(`desktop_computer_access_window_failed error=${JSON.stringify(describeLoadFailure(error))}`);
      throw error;
    } finally {
      stopWatching();
      stopLeading?.();
      following?.stop();
    }

    async function ask(): Promise<unknown> {
      await withTimeout(start(), START_LIMIT_MS, "The window takes too long to come up.");
      for (;;) {
        const click = await controls.nextClick();
        if (!click || !("step" in click)) return click;
        await controls.queue(() => controls.change(fit));
      }
    }

    async function start(): Promise<void> {
      await controls.load(document);
      if (!following) window.webContents.zoomFactor = zoomFactor;
      onLoaded?.(window);
      await fit();
      if (!parent) window.setAlwaysOnTop(true, "floating");
      await controls.install();
      await controls.change(() => {
        if (following) following.appear();
        else if (focus) window.show();
        else window.showInactive();
      });
    }

    async function fit(): Promise<void> {
      if (following) await following.fit();
      else placeWindow(window, placeQuestion(await controls.measure(bounds), parent?.getBounds()));
    }
  }

  function findMainWindow(): PlatformWindow | null {
    const window = getParentWindow();
    return window?.isDestroyed() ? null : window;
  }
}

import { withTimeout } from "@orvane/forgebay-core/time-limit";
import { describeLoadFailure } from "../../foundation/describe-load-failure.ts";
import type { PlatformApp } from "../../platform/app.ts";
import type { PlatformWindow, PlatformWindowClass } from "../../platform/windows.ts";
import { askInWindow, createQuestionWindow } from "../../question-windows/question-window.ts";
import { appWindowInUse, waitForAppWindow } from "./app-window-in-use.ts";
import { followComposer } from "./follow-composer.ts";
import { createPageControls, placeWindow } from "./page-controls.ts";
import { INITIAL_HEIGHT, INITIAL_WIDTH, placeConfirmation } from "./place-page-window.ts";
import { watchSurroundings } from "./watch-surroundings.ts";

export interface PageWindow {
  title: string;
  /** The complete page, in the colours that the window has. */
  document(dark: boolean): string;
  signal?: AbortSignal | undefined;
  /** Whether the window takes the keyboard when it comes up. */
  focus: boolean;
  /** The approval card waits until the person works in the main window, and then belongs to it. */
  card?: boolean;
  /** The page is there, though nobody sees it yet. */
  onLoaded?(window: PlatformWindow): void;
}

export interface WindowOpenerDeps {
  app: Pick<PlatformApp, "on" | "removeListener">;
  BrowserWindow: PlatformWindowClass;
  getParentWindow(): PlatformWindow | null;
  isDark(): boolean;
  log(message: string): void;
}

/** Chromium loads no longer address. */
const LONGEST_ADDRESS = 2 * 1024 * 1024;
const START_LIMIT_MS = 20_000;

export function createWindowOpener({ app, BrowserWindow, getParentWindow, isDark, log }: WindowOpenerDeps) {
  return openWindow;

  /** What the person chose on the page; null when the window went, or failed, without an answer. */
  async function openWindow({ card = false, document, focus, onLoaded, signal, title }: PageWindow): Promise<unknown> {
    const parent = card ? await waitForAppWindow(app, getParentWindow, signal) : appWindowInUse(getParentWindow);
    if (signal?.aborted || (card && !parent)) return null;

    const dark = isDark();
    const size = { width: INITIAL_WIDTH, height: INITIAL_HEIGHT };
    const look = { ...size, dark, parent, title, ...(card && { frame: false, acceptFirstMouse: true }) };
    const window = createQuestionWindow(BrowserWindow, look);
    const controls = createPageControls(window);
    const following = card && parent ? followComposer(window, parent, controls) : null;
    const stopWatching = watchSurroundings({ app, parent, window, onChange: () => controls.arm().catch(() => {}) });

    try {
      return await askInWindow(window, { ask, signal, whenClosed: null });
    } catch (error) {
      log(`desktop_computer_access_window_failed error=${JSON.stringify(describeLoadFailure(error))}`);
      return null;
    } finally {
      stopWatching();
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
      const address = `data:text/html;charset=utf-8,${encodeURIComponent(document(dark))}`;
      if (address.length > LONGEST_ADDRESS) throw new Error("The page is too long to be shown.");
      await window.loadURL(address);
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
      else placeWindow(window, placeConfirmation(await controls.measure(), parent?.getBounds()));
    }
  }
}

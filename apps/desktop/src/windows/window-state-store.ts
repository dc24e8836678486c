/*
 * Loads the main window's saved placement and keeps it up to date while the window lives. The
 * state that `load` returns goes on to `manage`, which uses only its two flags and leaves the
 * bounds to the caller. Both work on the same `statePath`. Window events lead to a delayed save
 * and closing leads to an immediate one, and both take a fresh snapshot at the moment of writing.
 */
import { listenToEach, type Rectangle } from "../platform/events.ts";
import type { PlatformScreen } from "../platform/system.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import { constrainMainWindowBounds, copyBounds, isValidBounds } from "./fit-window-bounds.ts";
import { readMainWindowState, type StoredMainWindowState, writeMainWindowState } from "./window-state-file.ts";

export { resolveMainWindowStatePath } from "./window-state-file.ts";

export const MAIN_WINDOW_DEFAULT_BOUNDS = Object.freeze({ width: 1600, height: 980 });
const WRITE_DELAY_MS = 100;

export interface InitialMainWindowState {
  /** Without a position the platform places the window. */
  bounds: Pick<Rectangle, "height" | "width"> & Partial<Rectangle>;
  isMaximized: boolean;
  isFullScreen: boolean;
}

/** Remembers where the main window was and how it was shown. */
export interface MainWindowStateStore {
  load(): InitialMainWindowState;
  /** Restores the maximised and full-screen state and saves every change from then on. */
  manage(window: PlatformWindow, initialState: InitialMainWindowState): void;
}

export function createMainWindowStateStore({
  screen,
  statePath,
}: {
  screen: Pick<PlatformScreen, "getAllDisplays" | "getDisplayMatching">;
  statePath: string;
}): MainWindowStateStore {
  return { load, manage };

  function load(): InitialMainWindowState {
    const stored = readMainWindowState(statePath);
    // The spread gives the caller a copy of its own, since the shared default object is frozen.
    if (!stored) return { bounds: { ...MAIN_WINDOW_DEFAULT_BOUNDS }, isMaximized: false, isFullScreen: false };
    const { bounds, displayBounds, isMaximized, isFullScreen } = stored;
    return {
      bounds: constrainMainWindowBounds({ bounds, displayBounds, displays: screen.getAllDisplays() }),
      isMaximized,
      isFullScreen,
    };
  }

  function manage(window: PlatformWindow, { isMaximized, isFullScreen }: InitialMainWindowState): void {
    let pendingSave: NodeJS.Timeout | undefined;
    const saveNow = () => {
      clearTimeout(pendingSave);
      const state = takeSnapshot(window);
      if (state) writeMainWindowState(statePath, state);
    };
    const saveSoon = () => {
      clearTimeout(pendingSave);
      // Each event restarts the wait, so a drag whose events come less than 100 ms apart is
      // written once, 100 ms after the last of them. `unref` keeps the timer from holding the
      // process open.
      pendingSave = setTimeout(saveNow, WRITE_DELAY_MS).unref();
    };
    listenToEach(
      window,
      ["move", "resize", "maximize", "unmaximize", "enter-full-screen", "leave-full-screen"],
      saveSoon,
    );
    // Saves without the delay, because a timer might not fire before the window is gone.
    window.on("close", saveNow);
    window.on("closed", () => clearTimeout(pendingSave));

    // The listeners are attached by now, so events raised by these two calls also schedule a save.
    if (isMaximized) window.maximize();
    if (isFullScreen) window.setFullScreen(true);
  }

  function takeSnapshot(window: PlatformWindow): StoredMainWindowState | null {
    if (window.isDestroyed()) return null;
    // Normal bounds are those outside the maximised and full-screen states, so leaving such a
    // state after a restart can return to the earlier size.
    const bounds = window.getNormalBounds();
    if (!isValidBounds(bounds)) return null;
    const displayBounds = screen.getDisplayMatching(bounds)?.bounds;
    return {
      version: 1,
      bounds: copyBounds(bounds),
      isMaximized: window.isMaximized(),
      isFullScreen: window.isFullScreen(),
      displayBounds: isValidBounds(displayBounds) ? copyBounds(displayBounds) : null,
    };
  }
}

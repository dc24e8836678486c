import type { PlatformApp } from "../platform/app.ts";
import type { PlatformWindowClass } from "../platform/windows.ts";
import { getUsableMainWindow, type MainWindowState } from "./main-window-state.ts";

/**
 * Draws the user's attention to a terminal bell in the background: bounces the dock icon on macOS, else flashes the
 * window.
 */
export interface BellAttention {
  request(): void;
  clear(): void;
  /** Call when the app is activated. True if the dock icon was bouncing for a bell, which happens only on macOS. */
  takeActivation(): boolean;
}

export function createBellAttention({
  app,
  BrowserWindow,
  platform,
  state,
}: {
  app: Pick<PlatformApp, "dock">;
  BrowserWindow: Pick<PlatformWindowClass, "getFocusedWindow">;
  platform: NodeJS.Platform;
  state: MainWindowState;
}): BellAttention {
  let bounceId: number | null = null;
  let isFlashing = false;

  return {
    request() {
      const window = getUsableMainWindow(state);
      const isUserHere = platform === "darwin" ? BrowserWindow.getFocusedWindow() !== null : window?.isFocused();
      if (!window || isUserHere) {
        clear();
      } else if (platform === "darwin") {
        bounceId ??= app.dock?.bounce("informational") ?? null;
      } else if (!isFlashing) {
        isFlashing = true;
        window.flashFrame(true);
      }
    },
    clear,
    takeActivation() {
      const wasPending = bounceId !== null;
      if (wasPending) clear();
      return wasPending;
    },
  };

  function clear(): void {
    if (bounceId !== null) app.dock?.cancelBounce(bounceId);
    bounceId = null;
    if (isFlashing) getUsableMainWindow(state)?.flashFrame(false);
    isFlashing = false;
  }
}

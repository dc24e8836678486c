import type { PlatformApp } from "../platform/app.ts";
import type { PlatformWindowClass } from "../platform/windows.ts";
import { getUsableMainWindow, type MainWindowState } from "./main-window-state.ts";

/** Calls the user back when a terminal rings in the background: a bouncing dock icon on macOS, else a flashing window. */
export interface BellAttention {
  request(): void;
  clear(): void;
  /** Whether the app was activated because of a bell; only the dock tells. */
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

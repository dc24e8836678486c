import type { PlatformWindow } from "../platform/windows.ts";

/** Windows that are leaving full screen, and whether to hide them then: someone may ask for the window again. */
const leavingFullScreen = new WeakMap<object, boolean>();

/** On macOS a full-screen window leaves full screen first: hiding it at once would leave an empty black space. */
export function hideWindow(window: PlatformWindow, platform: NodeJS.Platform): void {
  const isLeaving = leavingFullScreen.has(window);
  if (platform !== "darwin" || !(isLeaving || window.isFullScreen())) {
    window.hide();
    return;
  }
  leavingFullScreen.set(window, true);
  if (!isLeaving) {
    window.once("leave-full-screen", () => {
      if (isVanishing(window)) window.hide();
      leavingFullScreen.delete(window);
    });
  }
  window.setFullScreen(false);
}

/** Whether the window is still visible, but will be hidden once it has left full screen. */
export function isVanishing(window: object): boolean {
  return leavingFullScreen.get(window) === true;
}

export function keepFromVanishing(window: object): void {
  if (isVanishing(window)) leavingFullScreen.set(window, false);
}

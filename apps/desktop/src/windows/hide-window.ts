import type { PlatformWindow } from "../platform/windows.ts";

/** Windows on their way out of full screen, and whether they vanish then: people may ask for one again meanwhile. */
const leavingFullScreen = new WeakMap<object, boolean>();

/** A window that vanishes out of full screen leaves macOS at an empty black space, so there it leaves that first. */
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

/** Whether the window is still to be seen, but not for long. */
export function isVanishing(window: object): boolean {
  return leavingFullScreen.get(window) === true;
}

export function keepFromVanishing(window: object): void {
  if (isVanishing(window)) leavingFullScreen.set(window, false);
}

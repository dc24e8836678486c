import type { PlatformWindow } from "../platform/windows.ts";

const leavingFullScreen = new WeakSet<PlatformWindow>();

/** A window that vanishes out of full screen leaves macOS at an empty black space, so there it leaves that first. */
export function hideWindow(window: PlatformWindow, platform: NodeJS.Platform): void {
  const isLeaving = leavingFullScreen.has(window);
  if (platform !== "darwin" || !(isLeaving || window.isFullScreen())) {
    window.hide();
    return;
  }
  if (!isLeaving) {
    leavingFullScreen.add(window);
    window.once("leave-full-screen", () => {
      leavingFullScreen.delete(window);
      window.hide();
    });
  }
  window.setFullScreen(false);
}

import type { PlatformWindow } from "../platform/windows.ts";
import { isVanishing, keepFromVanishing } from "./hide-window.ts";

type RevealableWindow = Pick<
  PlatformWindow,
  "focus" | "isDestroyed" | "isMinimized" | "isVisible" | "restore" | "show"
>;

/** Whether activating the app (a click on its dock icon) has to bring the window back. */
export function shouldRevealWindowOnActivate(window: RevealableWindow | null): boolean {
  return !window || window.isDestroyed() || !window.isVisible() || window.isMinimized() || isVanishing(window);
}

export function revealWindowOrCreate(window: RevealableWindow | null, createWindow: () => void): void {
  if (!window || window.isDestroyed()) {
    createWindow();
    return;
  }
  revealWindow(window);
}

/** Restores and shows the window before it gets the focus, which a minimised or hidden window can't take. */
export function revealWindow(window: RevealableWindow): void {
  keepFromVanishing(window);
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}

/** On macOS an app stays in the dock without windows, so closing its main window only hides it. */
export function shouldHideMainWindowOnClose({
  platform,
  isQuitting,
}: {
  platform: NodeJS.Platform;
  isQuitting: boolean;
}): boolean {
  return platform === "darwin" && !isQuitting;
}

import type { PlatformApp } from "../../platform/app.ts";
import type { PlatformWindow } from "../../platform/windows.ts";

type GetWindow = () => PlatformWindow | null;

/** The main window, while the person works in it. */
export function appWindowInUse(getParentWindow: GetWindow): PlatformWindow | null {
  const window = getParentWindow();
  if (!window || window.isDestroyed()) return null;
  return window.isVisible() && !window.isMinimized() && window.isFocused() ? window : null;
}

/** Resolves once the person works in the main window; to null when the signal aborts first. */
export function waitForAppWindow(
  app: Pick<PlatformApp, "on" | "removeListener">,
  getParentWindow: GetWindow,
  signal: AbortSignal | undefined,
): Promise<PlatformWindow | null> {
  const { promise, resolve } = Promise.withResolvers<PlatformWindow | null>();
  const look = () => {
    const window = signal?.aborted ? null : appWindowInUse(getParentWindow);
    if (!window && !signal?.aborted) return;
    app.removeListener("browser-window-focus", look);
    signal?.removeEventListener("abort", look);
    resolve(window);
  };
  app.on("browser-window-focus", look);
  signal?.addEventListener("abort", look);
  look();
  return promise;
}

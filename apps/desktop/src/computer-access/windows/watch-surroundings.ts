import type { PlatformApp } from "../../platform/app.ts";
import { listenToEach } from "../../platform/events.ts";
import type { PlatformWindow } from "../../platform/windows.ts";

/**
 * Calls `onChange` whenever the window may suddenly have come under the pointer: it or its parent moves, or another of
 * the client's windows closes above it. A page can cause that right before a click that it expects. Returns a function
 * that stops the watch.
 */
export function watchSurroundings({
  app,
  onChange,
  parent,
  window,
}: {
  app: Pick<PlatformApp, "on" | "removeListener">;
  onChange(): void;
  parent: PlatformWindow | null;
  window: PlatformWindow;
}): () => void {
  const others = new Map<PlatformWindow, () => void>();
  const noteFocus = (_event: unknown, focused: PlatformWindow) => {
    // Ignores focus on the window itself: the click that caused it is also meant for the window's page.
    if (focused === window) return;
    onChange();
    if (!others.has(focused)) others.set(focused, listenToEach(focused, ["closed", "hide"], onChange));
  };
  app.on("browser-window-focus", noteFocus);
  const moving = [window, parent].map((moved) => moved && listenToEach(moved, ["move", "resize"], onChange));
  return () => {
    app.removeListener("browser-window-focus", noteFocus);
    for (const stop of [...moving, ...others.values()]) stop?.();
  };
}

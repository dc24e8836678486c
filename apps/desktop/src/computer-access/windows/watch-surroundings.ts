import type { PlatformApp } from "../../platform/app.ts";
import { listenToEach } from "../../platform/events.ts";
import type { PlatformWindow } from "../../platform/windows.ts";

/**
 * Tells whenever a window may have come to lie where something else was a moment ago: it or its parent moves, or another
 * window of the client goes from above it. A page can bring that about just before a click that it knows will come.
 * Answers how to stop.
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
    // The click that gives the window itself the focus is also one for its page.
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

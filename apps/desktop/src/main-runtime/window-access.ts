import type { PlatformWindow } from "../platform/windows.ts";
import type { SendMainWindowEvent } from "./bridge/contract/main-window-events.ts";
import type { WindowRuntime } from "./windows/window-runtime.ts";

/** The way to the windows for everything that is built before them. */
export interface WindowAccess {
  /** Throws until the windows are built, which they are before the platform is ready. */
  getWindowRuntime(): WindowRuntime;
  /** Null until then. */
  findWindowRuntime(): WindowRuntime | null;
  getMainWindow(): PlatformWindow | null;
  /** Drops what comes before there are windows. */
  sendMainWindowEvent: SendMainWindowEvent;
}

export function createWindowAccess() {
  let windowRuntime: WindowRuntime | null = null;
  const access: WindowAccess = {
    getWindowRuntime() {
      if (!windowRuntime) throw new Error("Window runtime is not initialized.");
      return windowRuntime;
    },
    findWindowRuntime: () => windowRuntime,
    getMainWindow: () => windowRuntime?.getMainWindow() ?? null,
    sendMainWindowEvent: (...event) => windowRuntime?.sendMainWindowEvent(...event),
  };
  return {
    ...access,
    setWindowRuntime(built: WindowRuntime) {
      windowRuntime = built;
    },
  };
}

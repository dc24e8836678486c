import type { SendMainWindowEvent } from "../bridge/contract/main-window-events.ts";
import type { PlatformApp } from "../platform/app.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import type { WindowRuntime } from "./window-runtime.ts";

/** The way to the windows for everything that is built before them. */
export interface WindowAccess {
  /** Throws until the windows are built, which they are before the platform is ready. */
  getWindowRuntime(): WindowRuntime;
  /** For what comes from outside at any time and may bring up a window. Null while the client can't show one. */
  getReadyWindows(): WindowRuntime | null;
  getMainWindow(): PlatformWindow | null;
  /** Drops what comes before there are windows. */
  sendMainWindowEvent: SendMainWindowEvent;
}

export function createWindowAccess(app: Pick<PlatformApp, "isReady">) {
  let windowRuntime: WindowRuntime | null = null;
  let isWithheld = false;
  const access: WindowAccess = {
    getWindowRuntime() {
      if (!windowRuntime) throw new Error("Window runtime is not initialized.");
      return windowRuntime;
    },
    getReadyWindows: () => (app.isReady() && !isWithheld ? windowRuntime : null),
    getMainWindow: () => windowRuntime?.getMainWindow() ?? null,
    sendMainWindowEvent: (...event) => windowRuntime?.sendMainWindowEvent(...event),
  };
  return {
    ...access,
    setWindowRuntime(built: WindowRuntime) {
      windowRuntime = built;
    },
    /** For a start that has failed: a window that comes up now would have nobody to answer it. */
    withholdWindows() {
      isWithheld = true;
    },
  };
}

import type { SendMainWindowEvent } from "../bridge/contract/main-window-events.ts";
import type { PlatformApp } from "../platform/app.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import type { WindowRuntime } from "./window-runtime.ts";

/** Gives access to the windows, also to components that are built before them. */
export interface WindowAccess {
  /** Throws until the windows are built, so don't call it before the parts' `whenReady` steps. */
  getWindowRuntime(): WindowRuntime;
  /** For links and the like, which come at any time and may bring up a window. Null while the client can't show one. */
  getReadyWindows(): WindowRuntime | null;
  getMainWindow(): PlatformWindow | null;
  /** Drops events while there are no windows yet. */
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
    /** For a start that has failed: nothing would answer the pages of a window that comes up now. */
    withholdWindows() {
      isWithheld = true;
    },
  };
}

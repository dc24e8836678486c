/*
 * Returns a listener that logs a state, then updates the menu and the page, and last decides
 * whether to open a notice. The time of the last noticed check lives in the closure, so a second
 * subscriber would show the same check again.
 */
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { PlatformApp } from "../platform/app.ts";
import type { MessageBoxOptions, PlatformDialog } from "../platform/dialog.ts";
import type { PlatformBaseWindow } from "../platform/windows.ts";
import type { DesktopUpdaterListener } from "./desktop-updater.ts";
import { LOG_TAG } from "./log-tag.ts";

export interface UpdaterStateSubscriberDeps {
  app: Pick<PlatformApp, "isReady">;
  /** Tells the main window's page the current state. */
  broadcastDesktopUpdaterState(): void;
  dialog: Pick<PlatformDialog, "showMessageBox">;
  getMainWindow(): PlatformBaseWindow | null;
  rebuildApplicationMenu(): void;
}

/**
 * Passes each state of the updater to the log, the menu and the page, and shows the user the result of a check by hand.
 */
export function createUpdaterStateSubscriber(deps: UpdaterStateSubscriberDeps): DesktopUpdaterListener {
  const { app, broadcastDesktopUpdaterState, dialog, getMainWindow, rebuildApplicationMenu } = deps;
  let noticedCheckAtMs: number | null = null;

  return ({ checkedAtMs, message, phase, releaseNotesUrl, updateDisplayVersion, updateVersion }) => {
    const fields = { checkedAtMs, message, phase, releaseNotesUrl, updateDisplayVersion, updateVersion };
    console.info(LOG_TAG, "desktop updater state changed", fields);
    // A state that comes too early is logged but not remembered as noticed, so the same check can
    // still open a notice if it's published again later.
    if (!app.isReady()) return;
    rebuildApplicationMenu();
    broadcastDesktopUpdaterState();
    // Compares for equality, not order: checks at 2, 2 and 3 open two notices.
    if (phase !== "idle" || message === null || checkedAtMs === null || checkedAtMs === noticedCheckAtMs) return;
    noticedCheckAtMs = checkedAtMs;
    showNotice(message);
  };

  function showNotice(message: string): void {
    const box: MessageBoxOptions = { type: "info", title: "Desktop updates", message, buttons: ["OK"] };
    const parent = getMainWindow();
    // Without a usable main window, the notice opens as a box of its own. Nothing waits for it to
    // be closed, so a rejection is caught here.
    const shown = parent && !parent.isDestroyed() ? dialog.showMessageBox(parent, box) : dialog.showMessageBox(box);
    shown.catch((error) => console.warn(LOG_TAG, "update notice failed", { error: errorMessage(error) }));
  }
}

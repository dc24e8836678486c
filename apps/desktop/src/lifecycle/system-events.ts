/*
 * Turns signals from the system into calls to the updater, the windows and the launch links. The
 * windows are fetched anew for each event and may not be ready yet, in which case the window calls
 * are skipped while the updater and the log still get theirs. Between events, only the time of the
 * last suspend and the count of wakes are kept.
 */
import type { LaunchUrls } from "../launch-urls/launch-urls.ts";
import type { DesktopUpdater } from "../updates/desktop-updater.ts";
import type { WindowRuntime } from "../windows/window-runtime.ts";
import { LOG_TAG } from "./log-tag.ts";

export interface SystemEventsDeps {
  getReadyWindows(): WindowRuntime | null;
  isQuitting(): boolean;
  launchUrls: Pick<LaunchUrls, "applyResolvedDesktopLaunchStartUrl" | "getPending" | "resolveDesktopLaunchStartUrl">;
  now?(): number;
  updater: Pick<DesktopUpdater, "handleSystemResume" | "handleSystemSuspend">;
}

/** What comes from outside the client's own windows: sleep, wake, activation and a second start. */
export type SystemEvents = ReturnType<typeof createSystemEvents>;

export function createSystemEvents({
  getReadyWindows,
  isQuitting,
  launchUrls,
  now = Date.now,
  updater,
}: SystemEventsDeps) {
  // Null when no suspend has been seen since the last wake.
  let suspendedAtMs: number | null = null;
  let resumeSequence = 0;
  return { handleDesktopSystemSuspend, handleDesktopSystemResume, handleActivate, handleSecondInstance };

  function handleDesktopSystemSuspend(): void {
    // The updater hears of the sleep before anything else is done here, and likewise of the wake.
    updater.handleSystemSuspend();
    suspendedAtMs = now();
    console.info(LOG_TAG, "system suspended", { occurredAtMs: suspendedAtMs });
  }

  /** The web application decides itself whether its page needs a fresh load after a wake. */
  function handleDesktopSystemResume(): void {
    updater.handleSystemResume();
    const occurredAtMs = now();
    const suspended = suspendedAtMs;
    // Cleared at once, so a second wake without a suspend logs null instead of measuring from the
    // old one.
    suspendedAtMs = null;
    resumeSequence += 1;
    const windows = getReadyWindows();
    const window = windows?.getMainWindow();
    // A destroyed window counts as absent: it is neither asked for its visibility nor sent the
    // event.
    const present = window && !window.isDestroyed() ? window : null;
    // The default clock can be set back during the sleep, so the length stops at 0: a suspend at
    // 1,000 and a wake at 400 give 0, not -600.
    console.info(LOG_TAG, "system resumed", {
      occurredAtMs,
      resumeSequence,
      suspendedAtMs: suspended,
      suspendedDurationMs: suspended === null ? null : Math.max(0, occurredAtMs - suspended),
      mainWindowPresent: present !== null,
      mainWindowVisible: present?.isVisible() ?? null,
      mainWindowFocused: present?.isFocused() ?? null,
      recoveryEventSent: present !== null,
      reloadRequested: false,
    });
    if (present) windows?.sendMainWindowEvent("desktop-shell:system-resumed", { occurredAtMs });
  }

  function handleActivate(): void {
    // Showing the window now would work against the quit.
    if (isQuitting()) {
      console.info(LOG_TAG, "activate ignored while quitting");
      return;
    }
    const windows = getReadyWindows();
    if (windows?.shouldRevealMainWindowOnActivate()) windows.showMainWindow();
    // Also done when the window isn't to be revealed.
    windows?.requestPendingDesktopAttentionActivation();
  }

  // A link in the new arguments goes first and ends the handling here. Otherwise a link that still
  // waits is loaded, and the window is shown in either case.
  function handleSecondInstance(argv: readonly string[]): void {
    const startUrl = launchUrls.resolveDesktopLaunchStartUrl(argv);
    if (startUrl) {
      launchUrls.applyResolvedDesktopLaunchStartUrl(startUrl);
      return;
    }
    const windows = getReadyWindows();
    // Not awaited, so the window is shown without waiting for the page.
    if (launchUrls.getPending()) void windows?.loadMainWindowStartUrl();
    windows?.showMainWindow();
  }
}

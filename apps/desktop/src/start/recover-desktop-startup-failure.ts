import { errorMessage } from "../foundation/describe-error.ts";
import { LOG_TAG } from "../foundation/log-tag.ts";
import type { PlatformApp } from "../platform/app.ts";
import type { PlatformDialog } from "../platform/dialog.ts";
import type { DesktopUpdater, DesktopUpdaterState } from "../updates/desktop-updater.ts";

const DEFAULT_RECOVERY_TIMEOUT_MS = 60_000;

export interface StartupFailure {
  app: Pick<PlatformApp, "getVersion" | "isPackaged" | "once" | "quit" | "whenReady">;
  desktopUpdater: DesktopUpdater;
  dialog: Pick<PlatformDialog, "showErrorBox">;
  error: unknown;
  timeoutMs?: number;
}

/**
 * A build that can't start must not leave its user stuck: looks for an update to install, else says what happened.
 * Answers false when there is no updater to help; the error is then still the caller's.
 */
export async function recoverDesktopStartupFailure({
  app,
  desktopUpdater,
  dialog,
  error,
  timeoutMs = DEFAULT_RECOVERY_TIMEOUT_MS,
}: StartupFailure): Promise<boolean> {
  console.error(LOG_TAG, "packaged startup failed", { error: errorMessage(error) });
  if (!app.isPackaged || !desktopUpdater.isAvailable()) return false;

  desktopUpdater.start();
  desktopUpdater.checkNow();
  const outcome = await waitForOutcome(desktopUpdater, timeoutMs);
  if (outcome === "ready" && desktopUpdater.requestQuitAndInstall()) {
    app.once("before-quit", () => desktopUpdater.prepareForQuit());
    app.quit();
    return true;
  }
  desktopUpdater.stop();
  // Before that, Linux shows no box and only writes to a terminal that nobody sees.
  await app.whenReady();
  dialog.showErrorBox("Orvane couldn't start", buildFailureMessage(app.getVersion(), error, outcome));
  app.quit();
  return true;
}

/** "ready", "no-update", "timeout", or the updater's error message. */
function waitForOutcome(updater: DesktopUpdater, timeoutMs: number): Promise<string> {
  return new Promise((resolve) => {
    let sawActivity = false;
    const settle = (outcome: string) => {
      clearTimeout(timer);
      unsubscribe();
      resolve(outcome);
    };
    const judge = ({ phase, message }: DesktopUpdaterState) => {
      if (phase === "checking" || phase === "downloading") sawActivity = true;
      else if (phase === "ready") settle("ready");
      else if (phase === "error") settle(message || "Desktop updater failed.");
      else if (phase === "idle" && (sawActivity || message)) settle("no-update");
    };
    const unsubscribe = updater.subscribe(judge);
    const timer = setTimeout(settle, timeoutMs, "timeout").unref();
    judge(updater.getState());
  });
}

function buildFailureMessage(version: string, error: unknown, outcome: string): string {
  const outcomeText =
    outcome === "no-update"
      ? "No newer desktop update was available to recover automatically."
      : outcome === "timeout"
        ? "Orvane timed out while checking for a recovery update."
        : `Orvane could not recover automatically: ${outcome}`;
  return [
    "Orvane couldn't finish starting.",
    "",
    `Version: ${version || "unknown"}`,
    `Startup error: ${errorMessage(error)}`,
    "",
    outcomeText,
    "",
    "Reinstall the latest desktop build and try again.",
  ].join("\n");
}

import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { LOG_TAG } from "../foundation/log-tag.ts";
import type { PlatformApp } from "../platform/app.ts";
import type { DesktopUpdater, DesktopUpdaterState } from "../updates/desktop-updater.ts";
import { type StartFailureDeps, showStartFailure } from "./show-start-failure.ts";

const DEFAULT_RECOVERY_TIMEOUT_MS = 60_000;

export interface StartupFailure extends Pick<StartFailureDeps, "dialog" | "error"> {
  app: StartFailureDeps["app"] & Pick<PlatformApp, "isPackaged" | "once" | "quit">;
  desktopUpdater: DesktopUpdater;
  timeoutMs?: number;
}

/**
 * A build that can't start must not leave its user stuck: looks for an update to install, else says what happened.
 * Returns false if there is no updater to help; the caller then has to handle the error.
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
  await showStartFailure({ app, dialog, error, updaterOutcome: outcome });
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

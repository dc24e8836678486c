/*
 * Starts two independent clean-up jobs, one for old downloads and one for leftover helpers, and
 * returns without waiting. Each job has its own rejection handler, so a failure in one becomes a
 * warning and doesn't hold up the other.
 */
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { PlatformApp } from "../../platform/app.ts";
import { LOG_TAG } from "../log-tag.ts";
import { cleanupObsoleteDesktopUpdates } from "./cleanup-obsolete-desktop-updates.ts";
import { stopStaleDesktopUpdaterHelpers } from "./stop-stale-desktop-updater-helpers.ts";

export interface EarlierRunsDeps {
  app: Pick<PlatformApp, "getPath" | "getVersion">;
  /**
   * A function, not a number, so the pid can be looked up late, when a new helper may have started
   * meanwhile.
   */
  getCurrentHelperPid(): number | undefined;
  helperPath: string;
}

/** Removes what earlier versions downloaded and ends the helpers that earlier runs left. No caller needs to wait. */
export function cleanUpAfterEarlierRuns({ app, getCurrentHelperPid, helperPath }: EarlierRunsDeps): void {
  cleanupObsoleteDesktopUpdates({ homeDir: app.getPath("home"), installedVersion: app.getVersion() }).catch((error) =>
    warn("updater cache cleanup failed", error),
  );
  stopStaleDesktopUpdaterHelpers({ getCurrentHelperPid, helperPath }).then(
    (pids) => pids.length && console.info(LOG_TAG, "stopped stale desktop updater helpers", { status: "ok", pids }),
    (error) => warn("stopping stale desktop updater helpers failed", error),
  );
}

function warn(text: string, error: unknown): void {
  console.warn(LOG_TAG, text, { status: "error", error: errorMessage(error) });
}

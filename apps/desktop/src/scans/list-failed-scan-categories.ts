/*
 * Decides whether the setup can go on after a batch with failed scans. Stopped and incomplete
 * scans don't prevent it, and interrupted ones only do under a condition. The first other failure
 * is thrown as it is; if there is none, all failures are returned with redacted errors.
 */
import type { LocalScanResult } from "@orvane/init-prep/scans/scan-runner";
import { isDesktopLocalScanStoppedError } from "./desktop-local-scan-stopped-error.ts";
import { toDesktopLocalCodexScanRedactedError } from "./publish-failed-scan-update.ts";
import type { LocalScanTasksResult } from "./run-desktop-local-scan-tasks.ts";
import {
  isDesktopLocalCodexScanIncompleteError,
  isDesktopLocalCodexScanTransportInterruptedError,
} from "./scan-errors.ts";

/** Lists the failed scans if the setup can go on without them. Otherwise, throws the error that prevents it. */
export function listFailedScanCategories({
  completed,
  failed,
  preserveInterruptedFailuresWithoutCompleted,
}: LocalScanTasksResult<unknown> & {
  preserveInterruptedFailuresWithoutCompleted: boolean;
}): LocalScanResult["failedScanCategories"] {
  // With nothing completed and the flag false, one interruption is thrown; a single completed scan
  // turns it into a list entry.
  const keepsInterrupted = completed.length > 0 || preserveInterruptedFailuresWithoutCompleted;
  const fatal = failed.find(
    ({ error }) =>
      !isDesktopLocalScanStoppedError(error) &&
      !isDesktopLocalCodexScanIncompleteError(error) &&
      !(keepsInterrupted && isDesktopLocalCodexScanTransportInterruptedError(error)),
  );
  if (fatal) throw fatal.error;
  return failed.map(({ category, error }) => ({ category, error: toDesktopLocalCodexScanRedactedError(error) }));
}

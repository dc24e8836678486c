import type { LocalScanResult } from "@orvane/init-prep/scans/scan-runner";
import { isDesktopLocalScanStoppedError } from "./desktop-local-scan-stopped-error.ts";
import { toDesktopLocalCodexScanRedactedError } from "./publish-failed-scan-update.ts";
import type { LocalScanTasksResult } from "./run-desktop-local-scan-tasks.ts";
import {
  isDesktopLocalCodexScanIncompleteError,
  isDesktopLocalCodexScanTransportInterruptedError,
} from "./scan-errors.ts";

/** Gives the failures that people can leave at that, or throws the first of the others. */
export function listFailedScanCategories({
  completed,
  failed,
  preserveInterruptedFailuresWithoutCompleted,
}: LocalScanTasksResult<unknown> & {
  preserveInterruptedFailuresWithoutCompleted: boolean;
}): LocalScanResult["failedScanCategories"] {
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

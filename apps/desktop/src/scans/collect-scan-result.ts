/*
 * Turns the outcome of a batch of scans into one result: a merged setup plan, the path it is
 * written to, the failures that the setup can live with, and the sections' statuses. A failure
 * that isn't tolerated is thrown before the plan is touched, so an earlier plan stays as it was.
 * Otherwise the completed scans' outputs are read back, merged and saved. The section statuses
 * start from these outputs, and the failures are then laid over them.
 */
import type { DesktopInitProject } from "@orvane/forgebay-core/init-contract/project-init-paths";
import {
  DESKTOP_INIT_SCAN_CATEGORY_BY_SECTION,
  DESKTOP_INIT_SETUP_REVIEW_SECTIONS,
} from "@orvane/forgebay-core/init-contract/scans";
import { mergeDesktopLocalCodexScanOutputs } from "@orvane/init-prep/plan/merge-setup-scans";
import { buildDesktopSetupReviewSectionStatusesFromScans } from "@orvane/init-prep/plan/section-statuses";
import type { SetupReviewSectionStatuses } from "@orvane/init-prep/plan/setup-plan";
import {
  readAvailableDesktopLocalCodexScanOutputs,
  writeDesktopLocalCodexSetupPlan,
} from "@orvane/init-prep/plan/setup-plan-files";
import type { LocalScanResult } from "@orvane/init-prep/scans/scan-runner";
import { isDesktopLocalScanStoppedError } from "./desktop-local-scan-stopped-error.ts";
import { toDesktopLocalCodexScanRedactedError } from "./publish-failed-scan-update.ts";
import type { LocalScanTasksResult } from "./run-desktop-local-scan-tasks.ts";
import {
  isDesktopLocalCodexScanIncompleteError,
  isDesktopLocalCodexScanTransportInterruptedError,
} from "./scan-errors.ts";

/** Makes the setup plan when all scans have ended, or fails with the first failure that people can't leave at that. */
export async function collectScanResult({
  completed,
  failed,
  preserveInterruptedFailuresWithoutCompleted,
  project,
}: LocalScanTasksResult<unknown> & {
  preserveInterruptedFailuresWithoutCompleted: boolean;
  project: DesktopInitProject;
}): Promise<LocalScanResult> {
  // An interrupted scan is tolerated if another one has completed, or if the caller asks for it.
  // With one completed and one interrupted scan there is a result; with none completed and the
  // flag false, the same interruption is thrown.
  const keepsInterrupted = completed.length > 0 || preserveInterruptedFailuresWithoutCompleted;
  const fatal = failed.find(
    ({ error }) =>
      !isDesktopLocalScanStoppedError(error) &&
      !isDesktopLocalCodexScanIncompleteError(error) &&
      !(keepsInterrupted && isDesktopLocalCodexScanTransportInterruptedError(error)),
  );
  // This is the original error, not the redacted one, so callers can still read its code. If
  // several are fatal, the first in the list wins.
  if (fatal) throw fatal.error;
  const failedScanCategories = failed.map(({ category, error }) => ({
    category,
    error: toDesktopLocalCodexScanRedactedError(error),
  }));

  // Of this batch alone: the caller knows which earlier findings still hold.
  const scanCategories = completed.map(({ category }) => category);
  const scanOutputs = await readAvailableDesktopLocalCodexScanOutputs({ ...project, scanCategories });
  const setupPlan = mergeDesktopLocalCodexScanOutputs({ scanOutputs });
  // The plan is saved while this object is built, so a failed write rejects the whole call and no
  // statuses are returned.
  return {
    failedScanCategories,
    scanOutputs,
    setupPlan,
    setupPlanPath: await writeDesktopLocalCodexSetupPlan({ ...project, setupPlan }),
    sectionStatuses: buildDesktopSetupReviewSectionStatusesFromScanSummary({ failedScanCategories, scanOutputs }),
  };
}

/** A failed scan fails every section that it feeds. */
export function buildDesktopSetupReviewSectionStatusesFromScanSummary({
  failedScanCategories,
  scanOutputs,
}: Pick<LocalScanResult, "failedScanCategories" | "scanOutputs">): SetupReviewSectionStatuses {
  const statuses = buildDesktopSetupReviewSectionStatusesFromScans({ scanOutputs });
  for (const { category, error } of failedScanCategories) {
    // One scan can feed several sections, so this collects all that map to the category.
    const sections = DESKTOP_INIT_SETUP_REVIEW_SECTIONS.filter(
      (section) => DESKTOP_INIT_SCAN_CATEGORY_BY_SECTION[section] === category,
    );
    for (const section of sections) {
      // Replaces the section's whole status, also one that the outputs have just given it.
      statuses[section] = {
        status: "failed",
        scanFullyCompleted: false,
        errorMessage: error.userMessage ?? error.message,
        errorCode: error.code,
        errorReason: error.reason ?? null,
        errorRetryable: error.retryable,
      };
    }
  }
  return statuses;
}

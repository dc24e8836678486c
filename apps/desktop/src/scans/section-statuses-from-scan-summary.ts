/*
 * Derives a status for the review sections from the scan outputs, then overwrites those whose scan
 * failed.
 */
import {
  DESKTOP_INIT_SCAN_CATEGORY_BY_SECTION,
  DESKTOP_INIT_SETUP_REVIEW_SECTIONS,
} from "@orvane/forgebay-core/init-contract/scans";
import type { LocalScanResult } from "@orvane/init-prep/operations/scan-runner";
import { buildDesktopSetupReviewSectionStatusesFromScans } from "@orvane/init-prep/plan/section-statuses";
import type { SetupReviewSectionStatuses } from "@orvane/init-prep/plan/setup-plan";

/** A failed scan fails every section that it feeds. */
export function buildDesktopSetupReviewSectionStatusesFromScanSummary({
  failedScanCategories,
  scanOutputs,
}: Pick<LocalScanResult, "failedScanCategories" | "scanOutputs">): SetupReviewSectionStatuses {
  // Has to come first, because the failures below are written over these statuses.
  const statuses = buildDesktopSetupReviewSectionStatusesFromScans({ scanOutputs });
  for (const { category, error } of failedScanCategories) {
    // Several sections can depend on one category, so all that match are collected.
    const sections = DESKTOP_INIT_SETUP_REVIEW_SECTIONS.filter(
      (section) => DESKTOP_INIT_SCAN_CATEGORY_BY_SECTION[section] === category,
    );
    for (const section of sections) {
      // Replaces the whole status, so nothing from the output remains. The user's text is
      // preferred to the technical message, and a missing reason becomes null.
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

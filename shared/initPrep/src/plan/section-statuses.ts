/*
 * Marks every review section as "reviewable" and passes on the completion flag of the scan that
 * feeds it. An unfinished scan changes only the flag, not the status.
 */
import {
  DESKTOP_INIT_SCAN_CATEGORY_BY_SECTION,
  DESKTOP_INIT_SETUP_REVIEW_SECTIONS,
} from "@orvane/forgebay-core/init-contract/scans";
import type { ScanOutputs, SetupReviewSectionStatuses } from "./setup-plan.ts";

export function buildDesktopSetupReviewSectionStatusesFromScans({
  scanOutputs,
}: {
  scanOutputs: ScanOutputs;
}): SetupReviewSectionStatuses {
  const statuses = DESKTOP_INIT_SETUP_REVIEW_SECTIONS.map((section) => {
    const { scanFullyCompleted } = scanOutputs[DESKTOP_INIT_SCAN_CATEGORY_BY_SECTION[section]];
    return [section, { status: "reviewable", scanFullyCompleted }];
  });
  return Object.fromEntries(statuses);
}

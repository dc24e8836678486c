import {
  DESKTOP_INIT_SCAN_CATEGORIES,
  DESKTOP_LOCAL_CODEX_SCAN_STOPPED_ERROR_CODE,
  DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_ERROR_CODE,
  type DesktopInitScanCategory,
  type DesktopInitScanFocus,
} from "@orvane/forgebay-core/init-contract/scans";
import type { DesktopLocalPrepState, LocalPrepScanRow, LocalPrepScanState } from "./local-prep-state.ts";
import { createDesktopInitRequestValidationError } from "./request-validation-error.ts";
import { normalizeDesktopInitScanFocus } from "./request-values.ts";

export function markScanCategories(
  scanState: LocalPrepScanState,
  categories: readonly DesktopInitScanCategory[],
  change: Partial<Omit<LocalPrepScanRow, "category" | "updatedAt">>,
): void {
  const updatedAt = new Date().toISOString();
  for (const category of categories) scanState[category] = { ...scanState[category], ...change, updatedAt };
}

const INTERRUPTIONS: readonly string[] = [
  DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_ERROR_CODE,
  DESKTOP_LOCAL_CODEX_SCAN_STOPPED_ERROR_CODE,
];

/** Lists the categories whose scans have one of these statuses, in the order of `DESKTOP_INIT_SCAN_CATEGORIES`. */
export function listScanCategories(
  scanState: LocalPrepScanState,
  ...statuses: LocalPrepScanRow["status"][]
): DesktopInitScanCategory[] {
  return DESKTOP_INIT_SCAN_CATEGORIES.filter((category) => statuses.includes(scanState[category].status));
}

/** The categories that weren't scanned yet, including those that the person skipped. */
export function getRunnableInitialScanCategories(
  scanState: LocalPrepScanState,
  requested: readonly DesktopInitScanCategory[],
): DesktopInitScanCategory[] {
  return requested.filter((category) => {
    const { skippedAt, status } = scanState[category];
    return status === "queued" || skippedAt !== null;
  });
}

/** Whether no scan is left to wait for: each has completed, failed or been skipped. */
export function areInitialScanCategoriesResolved(scanState: LocalPrepScanState): boolean {
  return listScanCategories(scanState, "reviewable", "failed").length === DESKTOP_INIT_SCAN_CATEGORIES.length;
}

/** The focus of all of a project's scans. It can't change once the first scan has started. */
export function resolveLockedScanFocus(
  { scanFocus, scanState }: Pick<DesktopLocalPrepState, "scanFocus" | "scanState">,
  requested: unknown,
): DesktopInitScanFocus {
  const wanted = normalizeDesktopInitScanFocus(requested);
  const hasBegun = DESKTOP_INIT_SCAN_CATEGORIES.some((category) => scanState[category].status !== "queued");
  if (!hasBegun || wanted === scanFocus) return wanted;
  if (requested === undefined || requested === null || requested === "") return scanFocus;
  throw createDesktopInitRequestValidationError("Desktop setup scan focus cannot change after scans have started.");
}

export function assertRetryableInterruptedScanCategories({
  scanCategories,
  scanState,
}: {
  scanCategories: readonly DesktopInitScanCategory[];
  scanState: LocalPrepScanState;
}): void {
  const isRetryable = (category: DesktopInitScanCategory) => {
    const { error, status } = scanState[category];
    return status === "failed" && error?.retryable === true && INTERRUPTIONS.includes(error.code);
  };
  if (!scanCategories.every(isRetryable)) {
    throw new Error("Only interrupted or stopped scans that are still failed can be retried.");
  }
}

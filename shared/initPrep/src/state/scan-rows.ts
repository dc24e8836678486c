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

/** In the contract's order, as every list of categories. */
export function listScanCategories(
  scanState: LocalPrepScanState,
  ...statuses: LocalPrepScanRow["status"][]
): DesktopInitScanCategory[] {
  return DESKTOP_INIT_SCAN_CATEGORIES.filter((category) => statuses.includes(scanState[category].status));
}

/** Those that nobody has scanned yet, be it that the person left them out. */
export function getRunnableInitialScanCategories(
  scanState: LocalPrepScanState,
  requested: readonly DesktopInitScanCategory[],
): DesktopInitScanCategory[] {
  return requested.filter((category) => {
    const { skippedAt, status } = scanState[category];
    return status === "queued" || skippedAt !== null;
  });
}

/** Nothing is left to wait for: each scan has found something, failed or was left out. */
export function areInitialScanCategoriesResolved(scanState: LocalPrepScanState): boolean {
  return listScanCategories(scanState, "reviewable", "failed").length === DESKTOP_INIT_SCAN_CATEGORIES.length;
}

/** Where all of a project's scans look. It stands from the first scan on. */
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

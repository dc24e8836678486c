import {
  DESKTOP_LOCAL_CODEX_SCAN_STOPPED_ERROR_CODE,
  type DesktopInitScanCategory,
} from "@orvane/forgebay-core/init-contract/scans";
import type { SetupReviewSection } from "../plan/setup-review-state.ts";
import type { DesktopLocalPrepState } from "./local-prep-state.ts";
import { listScanCategories, markScanCategories } from "./scan-rows.ts";

const CLOSED_MESSAGE = "This scan stopped when the app closed. Retry it to finish reviewing this section.";

/** Repairs the state of a project whose scans were still running when the client ended. */
export function recoverAbandonedLocalScanState(state: DesktopLocalPrepState): DesktopLocalPrepState {
  stopUnfinishedLocalScans(state, CLOSED_MESSAGE);
  state.currentMessage = "Continue reviewing your setup scans.";
  state.latestError = null;
  return state;
}

/** Marks running scans as stopped, so that they can be repeated, and returns their categories. */
export function stopUnfinishedLocalScans(
  state: DesktopLocalPrepState,
  message: string,
): readonly DesktopInitScanCategory[] {
  const code = DESKTOP_LOCAL_CODEX_SCAN_STOPPED_ERROR_CODE;
  const stopped = listScanCategories(state.scanState, "running", "rescanning");
  markScanCategories(state.scanState, stopped, {
    status: "failed",
    latestMessage: message,
    error: { code, message, retryable: true, requestId: null },
  });
  markReviewSections(state, stopped, {
    status: "failed",
    scanFullyCompleted: false,
    approvedAt: null,
    feedbackOpen: false,
    errorCode: code,
    errorMessage: message,
    errorReason: null,
    errorRetryable: true,
  });
  const hasQueued = listScanCategories(state.scanState, "queued").length > 0;
  state.phase = hasQueued ? "local_scan_pending" : "awaiting_setup_review";
  return stopped;
}

/** Puts running scans back into the queue, as before their first run, and returns their categories. */
export function requeueUnfinishedLocalScans(state: DesktopLocalPrepState): readonly DesktopInitScanCategory[] {
  const unfinished = listScanCategories(state.scanState, "running", "rescanning");
  markScanCategories(state.scanState, unfinished, { status: "queued", latestMessage: null, error: null });
  markReviewSections(state, unfinished, { status: "pending_scan" });
  return unfinished;
}

function markReviewSections(
  { setupReviewState }: DesktopLocalPrepState,
  categories: readonly DesktopInitScanCategory[],
  change: Partial<SetupReviewSection>,
): void {
  for (const section of setupReviewState?.sections ?? []) {
    if (categories.includes(section.scanCategory)) Object.assign(section, change);
  }
}

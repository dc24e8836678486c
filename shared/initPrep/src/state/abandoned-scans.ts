import {
  DESKTOP_INIT_SCAN_CATEGORIES,
  DESKTOP_LOCAL_CODEX_SCAN_STOPPED_ERROR_CODE,
  type DesktopInitScanCategory,
} from "@orvane/forgebay-core/init-contract/scans";
import { isRecord } from "@orvane/forgebay-core/read-value";
import type { DesktopLocalPrepState } from "./local-prep-state.ts";

const CLOSED_MESSAGE = "This scan stopped when the app closed. Retry it to finish reviewing this section.";

/** Brings a state in order whose scans ended with the client. */
export function recoverAbandonedLocalScanState(state: DesktopLocalPrepState): DesktopLocalPrepState {
  stopUnfinishedLocalScans(state, CLOSED_MESSAGE);
  state.currentMessage = "Continue reviewing your setup scans.";
  state.latestError = null;
  return state;
}

/** Marks what still runs as stopped, so that it can be repeated, and gives the categories. */
export function stopUnfinishedLocalScans(
  state: DesktopLocalPrepState,
  message: string,
): ReadonlySet<DesktopInitScanCategory> {
  const code = DESKTOP_LOCAL_CODEX_SCAN_STOPPED_ERROR_CODE;
  const stopped = new Set(
    DESKTOP_INIT_SCAN_CATEGORIES.filter((category) =>
      ["running", "rescanning"].includes(state.scanState[category].status),
    ),
  );
  for (const category of stopped) {
    state.scanState[category] = {
      ...state.scanState[category],
      status: "failed",
      latestMessage: message,
      error: { code, message, retryable: true, requestId: null },
      updatedAt: new Date().toISOString(),
    };
  }
  const sections = state.setupReviewState?.sections;
  for (const section of Array.isArray(sections) ? sections.filter(isRecord) : []) {
    if (!stopped.has(section.scanCategory as DesktopInitScanCategory)) continue;
    Object.assign(section, {
      status: "failed",
      scanFullyCompleted: false,
      approvedAt: null,
      feedbackOpen: false,
      errorCode: code,
      errorMessage: message,
      errorReason: null,
      errorRetryable: true,
    });
  }
  const hasQueued = Object.values(state.scanState).some(({ status }) => status === "queued");
  state.phase = hasQueued ? "local_scan_pending" : "awaiting_setup_review";
  return stopped;
}

/*
 * Turns a scan's failure into the redacted form that may be kept and shown, and reports it to the
 * project's state. Failures with a known `desktopInitErrorCode` get fixed texts from a table, so
 * nothing of their original message gets through; the others take the general redaction. The
 * conversion also serves callers that report nothing.
 */
import {
  DESKTOP_LOCAL_CODEX_SCAN_INCOMPLETE_ERROR_CODE,
  DESKTOP_LOCAL_CODEX_SCAN_INCOMPLETE_REASON,
  DESKTOP_LOCAL_CODEX_SCAN_INCOMPLETE_USER_MESSAGE,
  DESKTOP_LOCAL_CODEX_SCAN_STOPPED_ERROR_CODE,
  DESKTOP_LOCAL_CODEX_SCAN_STOPPED_USER_MESSAGE,
  DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_ERROR_CODE,
  DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_REASON,
  DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_USER_MESSAGE,
  type DesktopInitScanCategory,
} from "@orvane/forgebay-core/init-contract/scans";
import { isObject } from "@orvane/forgebay-core/read-value";
import type { LocalScanRequest, ScanStatusUpdate } from "@orvane/init-prep/scans/scan-runner";
import { type RedactedLocalPrepError, toRedactedError } from "@orvane/init-prep/state/redacted-error";

/** Reports a failed scan to the project's state, and waits until the state is updated. */
export async function publishFailedScanUpdate({
  category,
  codexHome,
  error,
  executionPath,
  onScanUpdate,
  outputPath,
}: {
  category: DesktopInitScanCategory;
  error: unknown;
  onScanUpdate: LocalScanRequest["onScanUpdate"];
} & Required<Pick<ScanStatusUpdate, "codexHome" | "executionPath" | "outputPath">>): Promise<void> {
  // Redacted before the callback runs, so the raw error doesn't reach the state. Without a
  // callback nothing is reported, and if the callback rejects, so does this call.
  const redacted = toDesktopLocalCodexScanRedactedError(error);
  await onScanUpdate?.(category, { status: "failed", codexHome, executionPath, outputPath, error: redacted });
}

/** Failures that have their own message for users. */
const KNOWN_FAILURES = [
  {
    code: DESKTOP_LOCAL_CODEX_SCAN_STOPPED_ERROR_CODE,
    message: DESKTOP_LOCAL_CODEX_SCAN_STOPPED_USER_MESSAGE,
  },
  {
    code: DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_ERROR_CODE,
    message: DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_USER_MESSAGE,
    reason: DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_REASON,
  },
  {
    code: DESKTOP_LOCAL_CODEX_SCAN_INCOMPLETE_ERROR_CODE,
    message: DESKTOP_LOCAL_CODEX_SCAN_INCOMPLETE_USER_MESSAGE,
    reason: DESKTOP_LOCAL_CODEX_SCAN_INCOMPLETE_REASON,
  },
];

export function toDesktopLocalCodexScanRedactedError(error: unknown): RedactedLocalPrepError {
  // This is false for a value that isn't an object and undefined for an unknown code; both go on
  // to the general redaction.
  const known = isObject(error) && KNOWN_FAILURES.find(({ code }) => code === error.desktopInitErrorCode);
  // The table's message serves as both the error's message and the one for users. A stopped scan
  // has no `reason`, so readers must expect it to be absent.
  if (known) return { ...known, requestId: null, retryable: true, userMessage: known.message };
  return toRedactedError(error, "desktop_local_codex_scan_failed");
}

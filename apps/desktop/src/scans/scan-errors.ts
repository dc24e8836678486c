/*
 * Creates the errors that a scan can end with and recognises them later. The interrupted and
 * incomplete kinds are ordinary errors with a code, a reason, a retry flag and a text for the
 * user, and they are recognised by the code alone. An interruption starts as a message, which is
 * matched by its text before such an error stands for it. Aborts are kept apart and use the name
 * and code that Node gives its own.
 */
import {
  DESKTOP_LOCAL_CODEX_SCAN_INCOMPLETE_ERROR_CODE,
  DESKTOP_LOCAL_CODEX_SCAN_INCOMPLETE_REASON,
  DESKTOP_LOCAL_CODEX_SCAN_INCOMPLETE_USER_MESSAGE,
  DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_ERROR_CODE,
  DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_REASON,
  DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_USER_MESSAGE,
} from "@orvane/forgebay-core/init-contract/scans";
import { isObject } from "@orvane/forgebay-core/read-value";

/** The CLI's message when a model's answer broke off. */
export const CODEX_PROXY_STREAM_INTERRUPTED_TURN_FAILED_MESSAGE =
  "stream disconnected before completion: stream closed before response.completed";

/**
 * Ignores space around the text but otherwise needs an exact match, so a longer message that
 * contains this one isn't an interruption.
 */
export function isDesktopLocalCodexScanTransportInterruptedMessage(text: string): boolean {
  return text.trim() === CODEX_PROXY_STREAM_INTERRUPTED_TURN_FAILED_MESSAGE;
}

/** The model's answer broke off; another run may well succeed. */
export function createDesktopLocalCodexScanTransportInterruptedError({
  rawDiagnostic,
}: {
  rawDiagnostic: string;
}): Error {
  // The message is the text for the user. The CLI's own words are kept beside it, with null in
  // place of a blank text.
  return Object.assign(new Error(DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_USER_MESSAGE), {
    desktopInitErrorCode: DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_ERROR_CODE,
    desktopInitErrorReason: DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_REASON,
    desktopInitRawDiagnostic: rawDiagnostic.trim() || null,
    retryable: true,
    userMessage: DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_USER_MESSAGE,
  });
}

export function isDesktopLocalCodexScanTransportInterruptedError(error: unknown): boolean {
  return hasCode(error, DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_ERROR_CODE);
}

/** The agent said twice that it hadn't seen everything. */
export function createDesktopLocalCodexScanIncompleteError({ kind }: { kind: string }): Error {
  // Here the message and the user's text differ: for the kind "services" the message is "services
  // scan output was incomplete after retry."
  return Object.assign(new Error(`${kind} scan output was incomplete after retry.`), {
    desktopInitErrorCode: DESKTOP_LOCAL_CODEX_SCAN_INCOMPLETE_ERROR_CODE,
    desktopInitErrorReason: DESKTOP_LOCAL_CODEX_SCAN_INCOMPLETE_REASON,
    retryable: true,
    userMessage: DESKTOP_LOCAL_CODEX_SCAN_INCOMPLETE_USER_MESSAGE,
  });
}

export function isDesktopLocalCodexScanIncompleteError(error: unknown): boolean {
  return hasCode(error, DESKTOP_LOCAL_CODEX_SCAN_INCOMPLETE_ERROR_CODE);
}

/** The error of an aborted scan. Has the message of the signal's reason, if there is one. */
export function createAbortError(signal: AbortSignal): Error {
  const { reason } = signal;
  // An Error gives its message and a string its trimmed text. Other reasons, and blank texts such
  // as " ", lead to the default message below.
  const text = reason instanceof Error ? reason.message : typeof reason === "string" && reason.trim();
  return Object.assign(new Error(text || "Desktop setup scan was cancelled."), {
    name: "AbortError",
    code: "ABORT_ERR",
  });
}

/**
 * One of the two marks is enough. The platform's DOMException, for example, has the name
 * "AbortError" but a number as its code.
 */
export function isAbortError(error: unknown): boolean {
  return isObject(error) && (error.name === "AbortError" || error.code === "ABORT_ERR");
}

/**
 * Does nothing without a signal. Unlike the signal's own `throwIfAborted`, it throws a new
 * AbortError and not the reason itself.
 */
export function throwIfAborted(signal: AbortSignal | null | undefined): void {
  if (signal?.aborted) throw createAbortError(signal);
}

/**
 * A plain object with the right code doesn't count; it has to be an Error.
 */
function hasCode(error: unknown, code: string): boolean {
  return error instanceof Error && (error as { desktopInitErrorCode?: unknown }).desktopInitErrorCode === code;
}

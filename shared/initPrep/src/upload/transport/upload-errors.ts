/*
 * Creates the errors of a transfer and decides from their fields whether another attempt makes
 * sense. The decision reads `code`, `statusCode` and `desktopInitErrorCode`, not the message, so
 * the fields set by the factories determine how a failure is handled. When temporary failures have
 * used up the attempts, the last error becomes the cause of an interruption error, which itself
 * still counts as retryable.
 */
import { STATUS_CODES } from "node:http";
import { isObject, readText } from "@orvane/forgebay-core/read-value";

/** The error of a failed transfer. It never contains an upload URL, since those are secrets. */
export interface DesktopInitBundleUploadError extends Error {
  code?: string;
  desktopInitErrorCode?: string;
  /**
   * Set on interruption errors: the transport code if there is one, otherwise a status such as
   * `http_503`.
   */
  desktopInitErrorReason?: string;
  /**
   * Information for callers. `isRetryableDesktopInitUploadError` doesn't read it and goes by the
   * codes instead.
   */
  retryable?: boolean;
  statusCode?: number;
  userMessage?: string;
}

const CHECK_CONNECTION = "Check your network connection, VPN, or firewall, then try again.";
const FAILED_CODE = "desktop_init_bundle_upload_failed";
const CONNECT_FAILED_CODE = "desktop_init_bundle_upload_connect_failed";
const INTERRUPTED_CODE = "desktop_init_bundle_upload_interrupted";

/**
 * Typed as `unknown` so that `includes` accepts a field of an unchecked error without a cast.
 */
const RETRYABLE_UPLOAD_TRANSPORT_ERROR_CODES: readonly unknown[] = [
  "EAI_AGAIN",
  "ECONNABORTED",
  "ECONNREFUSED",
  "ECONNRESET",
  "EHOSTUNREACH",
  "ENETDOWN",
  "ENETUNREACH",
  "EPIPE",
  "ETIMEDOUT",
];
/**
 * 403 and 404 are absent because repeating the same request wouldn't change the answer. A 403 is
 * handled through `isDesktopInitUploadRejectedError`.
 */
const RETRYABLE_UPLOAD_HTTP_STATUS_CODES: readonly unknown[] = [408, 425, 429, 500, 502, 503, 504];

/** Whether the same request can succeed a little later. */
export function isRetryableDesktopInitUploadError(error: unknown): boolean {
  if (!isObject(error)) return false;
  return (
    isInterruptedError(error) ||
    RETRYABLE_UPLOAD_TRANSPORT_ERROR_CODES.includes(error.code) ||
    RETRYABLE_UPLOAD_HTTP_STATUS_CODES.includes(error.statusCode)
  );
}

/** Whether storage no longer accepts the upload URL. */
export function isDesktopInitUploadRejectedError(error: unknown): boolean {
  return isObject(error) && error.desktopInitErrorCode === FAILED_CODE && error.statusCode === 403;
}

/**
 * `ABORT_ERR` is not among the retryable codes, so a canceled upload isn't attempted again.
 */
export function createUploadAbortError(): DesktopInitBundleUploadError {
  return createError("Setup bundle upload was canceled.", { name: "AbortError", code: "ABORT_ERR" });
}

/**
 * `ETIMEDOUT` is on the retryable list, so a stalled request gets another attempt.
 */
export function createUploadTimeoutError(): DesktopInitBundleUploadError {
  return createError("Setup bundle upload request timed out.", { code: "ETIMEDOUT" });
}

export function createUploadConnectTimeoutError(host: string): DesktopInitBundleUploadError {
  // The text has a fixed limit that matches `connectTimeoutMs` in `UPLOAD_TIMING`. Change the two
  // together.
  return createError(`Couldn't connect to ${host} within 10 seconds. ${CHECK_CONNECTION}`, {
    code: "ETIMEDOUT",
    desktopInitErrorCode: CONNECT_FAILED_CODE,
  });
}

/** The host has several addresses, and none of them answered. */
export function createUploadConnectError(host: string, cause: AggregateError): DesktopInitBundleUploadError {
  // Groups the failures by code to keep the message short: two refused addresses become "2
  // ECONNREFUSED". Errors without a code are counted as "unknown".
  const counts = new Map<string, number>();
  for (const { code = "unknown" } of cause.errors as NodeJS.ErrnoException[]) {
    counts.set(code, (counts.get(code) ?? 0) + 1);
  }
  const failures = [...counts].map(([code, count]) => `${count} ${code}`).join(", ");
  // The code of the aggregate is copied because the retry decision looks at the outer error only.
  return createError(
    `Couldn't connect to ${host}: all ${cause.errors.length} addresses failed (${failures}). ${CHECK_CONNECTION}`,
    { cause, code: (cause as NodeJS.ErrnoException).code, desktopInitErrorCode: CONNECT_FAILED_CODE },
  );
}

/** Uses the standard phrase for the status: what storage itself says could repeat the upload URL. */
export function createDesktopInitBundleUploadError(statusCode: number): DesktopInitBundleUploadError {
  // Undefined for a status Node doesn't know, in which case the message leaves out the
  // parentheses.
  const phrase = STATUS_CODES[statusCode];
  const message =
    statusCode === 403
      ? "Desktop init bundle upload was rejected with status 403. Retry upload to request a fresh upload URL."
      : `Desktop init bundle upload failed with status ${statusCode}${phrase ? ` (${phrase})` : ""}.`;
  return createError(message, { desktopInitErrorCode: FAILED_CODE, statusCode });
}

/** The error once all attempts have failed for temporary reasons. */
export function createDesktopInitBundleUploadInterruptedError(cause: unknown): DesktopInitBundleUploadError {
  // An error that already reports an interruption stays as it is, so its message and cause aren't
  // nested a second time.
  if (isInterruptedError(cause)) return cause as unknown as DesktopInitBundleUploadError;
  // Anything that isn't an object can still be thrown. It yields no fields, and the reason falls
  // back to `transport_interrupted`.
  const { code, message, statusCode } = isObject(cause) ? cause : {};
  const lastError = readText(message);
  return createError(
    `The encrypted setup bundle upload was interrupted after several automatic recovery attempts.${lastError && ` Last error: ${lastError}`}`,
    {
      cause,
      desktopInitErrorCode: INTERRUPTED_CODE,
      desktopInitErrorReason: readText(code) || (statusCode ? `http_${statusCode}` : "transport_interrupted"),
      retryable: true,
      userMessage: "The upload couldn't continue after several attempts. Your completed progress is saved.",
    },
  );
}

function isInterruptedError(error: unknown): boolean {
  return isObject(error) && error.desktopInitErrorCode === INTERRUPTED_CODE;
}

function createError(message: string, fields: Partial<DesktopInitBundleUploadError>): DesktopInitBundleUploadError {
  // A `name` among the fields hides the inherited "Error", which is how the abort error becomes an
  // `AbortError`.
  return Object.assign(new Error(message), fields);
}

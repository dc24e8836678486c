import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { isObject } from "@orvane/forgebay-core/read-value";

/** A failure as it is stored and shown: without its stack, its cause and whatever else it carries. */
export interface RedactedLocalPrepError {
  code: string;
  message: string;
  reason?: string;
  requestId: null;
  retryable: boolean;
  /** A text for people, if `message` isn't meant for them. */
  userMessage?: string;
  /** The databases that couldn't be copied, each with what people can do about it. */
  databaseDumpFailures?: { label: string; userMessage: string }[];
}

/** Converts every failure that goes into a project's state, with the details that the error's own fields may hold. */
export function toRedactedError(error: unknown, code = "desktop_local_prep_failed"): RedactedLocalPrepError {
  const { desktopDatabaseDumpFailures, desktopInitErrorCode, desktopInitErrorReason, retryable, userMessage } =
    isObject(error) ? error : {};
  return {
    code: typeof desktopInitErrorCode === "string" ? desktopInitErrorCode : code,
    message: withoutCredentials(errorMessage(error)),
    ...(typeof desktopInitErrorReason === "string" && { reason: desktopInitErrorReason }),
    requestId: null,
    retryable: typeof retryable === "boolean" ? retryable : true,
    ...(typeof userMessage === "string" && { userMessage }),
    ...(Array.isArray(desktopDatabaseDumpFailures) && { databaseDumpFailures: desktopDatabaseDumpFailures }),
  };
}

/** Git's messages repeat the URL that it was given, which may hold a password. */
function withoutCredentials(text: string): string {
  return text.replace(/:\/\/[^\s/@]*@/g, "://");
}

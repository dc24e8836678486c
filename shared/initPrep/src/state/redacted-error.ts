import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { isObject } from "@orvane/forgebay-core/read-value";

/** A failure as it is stored and shown: without its stack, its cause and whatever else it carries. */
export interface RedactedLocalPrepError {
  code: string;
  message: string;
  reason?: string;
  requestId: null;
  retryable: boolean;
  /** For people, where the message is for programs. */
  userMessage?: string;
  /** Each with what people can do about it. */
  databaseDumpFailures?: { label: string; userMessage: string }[];
}

/** The one way from a failure into a project's state. An error tells more about itself in these fields. */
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

/** Git repeats the address that it was given. */
function withoutCredentials(text: string): string {
  return text.replace(/:\/\/[^\s/@]*@/g, "://");
}

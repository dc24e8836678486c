/*
 * Turns the report of a recoverable setup failure into an Error with searchable tags, and attaches
 * the report's remaining fields as context.
 */
import type { RecoverableErrorReport } from "@orvane/init-prep/context/report-recoverable-error";
import type { CrashReporter } from "../foundation/crash-reporter.ts";

/** Reports a failure of a project's setup that the person can fix. */
export function reportLocalPrepError(
  { captureException }: Pick<CrashReporter, "captureException">,
  { latestError, operation, ...context }: RecoverableErrorReport,
): void {
  // Without a latestError, the fallbacks apply: the error is named "desktop_local_prep_failed",
  // while its tags say "unknown" and "none".
  const { code, message, reason } = latestError ?? {};
  const error = new Error(message ?? "Desktop local prep failed.");
  error.name = code ?? "desktop_local_prep_failed";
  captureException(error, {
    tags: {
      desktop_error_code: code ?? "unknown",
      desktop_error_reason: reason ?? "none",
      desktop_init_operation: operation,
      desktop_sentry_source: "desktop_local_prep_recoverable",
    },
    contexts: { desktop_local_prep: context },
  });
}

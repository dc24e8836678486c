import { errorMessage } from "@orvane/forgebay-core/describe-error";

/**
 * Electron's message for the log, without the URL at its end, which can hold secrets. Electron cuts off long URLs,
 * together with the closing quote.
 */
export function describeLoadFailure(error: unknown): string {
  return errorMessage(error).replace(/ loading '.*/s, "");
}

/** Whether the load was cancelled, mostly because another one replaced it. */
export function isAbortedLoad(error: unknown): boolean {
  return /ERR_ABORTED/i.test(describeLoadFailure(error));
}

import { errorMessage } from "@orvane/forgebay-core/describe-error";

/** What the log may say of it: the shell's message goes on with the address and all it carries, cut off when it is long. */
export function describeLoadFailure(error: unknown): string {
  return errorMessage(error).replace(/ loading '.*/s, "");
}

/** Whether the load was given up, mostly for another one. */
export function isAbortedLoad(error: unknown): boolean {
  return /ERR_ABORTED/i.test(describeLoadFailure(error));
}

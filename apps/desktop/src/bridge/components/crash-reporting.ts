/*
 * Without crash reporting this does nothing, so reporting an error never raises another.
 */
import { answering } from "./operation.ts";

type Report = (
  error: Error,
  context: { tags: Record<string, string>; contexts: Record<string, Record<string, unknown>> },
) => unknown;

export const crashReporting = {
  captureException: answering<Report>(undefined),
};

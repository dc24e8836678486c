import { errorMessage } from "@orvane/forgebay-core/describe-error";

/** One log line, even if the error's message has line breaks. */
export function logLine(event: string, fields: Record<string, unknown> = {}): string {
  const pairs = Object.entries(fields).map(
    ([key, value]) => `${key}=${key === "error" ? JSON.stringify(errorMessage(value)) : value}`,
  );
  return [event, ...pairs].join(" ");
}

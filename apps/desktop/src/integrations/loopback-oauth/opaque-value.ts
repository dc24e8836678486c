import { createHash, timingSafeEqual } from "node:crypto";

/** A text that someone else made and only they understand: not empty, not endless, nothing to trim. */
export function isBoundedOpaqueValue(value: unknown, maxLength = 4_096): value is string {
  return typeof value === "string" && value !== "" && value.length <= maxLength && value === value.trim();
}

/** Takes the same time wherever the texts differ. */
export function constantTimeStateMatches(received: string, expected: string): boolean {
  const digest = (text: string) => createHash("sha256").update(text).digest();
  return timingSafeEqual(digest(received), digest(expected));
}

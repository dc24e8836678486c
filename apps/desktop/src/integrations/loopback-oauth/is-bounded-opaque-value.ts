/** A text that someone else made and only they understand: not empty, not endless, nothing to trim. */
export function isBoundedOpaqueValue(value: unknown, maxLength = 4_096): value is string {
  return typeof value === "string" && value !== "" && value.length <= maxLength && value === value.trim();
}

/** Checks the form of a value that only its sender understands: not empty, not too long, no spaces around it. */
export function isBoundedOpaqueValue(value: unknown, maxLength = 4_096): value is string {
  return typeof value === "string" && value !== "" && value.length <= maxLength && value === value.trim();
}

/** A text from outside, trimmed; empty when it is none. */
export function readText(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}

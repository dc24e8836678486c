/** Readers for parsed JSON: each gives the value when it is usable and the fallback when it isn't. */
export type JsonRecord = Record<string, unknown>;

export function readRecord(value: unknown): JsonRecord {
  return typeof value === "object" && value !== null ? (value as JsonRecord) : {};
}

export function readBoolean(value: unknown, fallback: boolean): boolean {
  return typeof value === "boolean" ? value : fallback;
}

export function readChoice<Choice extends string>(
  value: unknown,
  choices: readonly Choice[],
  fallback: Choice,
): Choice {
  return choices.includes(value as Choice) ? (value as Choice) : fallback;
}

/** A number outside the range moves to its nearer end; anything but a number takes the fallback. */
export function readNumber(value: unknown, min: number, max: number, fallback: number): number {
  return typeof value === "number" && Number.isFinite(value) ? Math.min(max, Math.max(min, value)) : fallback;
}

/** Readers for values from outside: parsed JSON, answers, what pages send. Each gives the value when it is usable. */
export type JsonRecord = Record<string, unknown>;

/** Anything with fields, lists included. */
export function isObject(value: unknown): value is JsonRecord {
  return typeof value === "object" && value !== null;
}

export function isRecord(value: unknown): value is JsonRecord {
  return isObject(value) && !Array.isArray(value);
}

export function asRecord(value: unknown): Readonly<JsonRecord> | null {
  return isRecord(value) ? value : null;
}

/** Empty if the value is no record. */
export function readRecord(value: unknown): JsonRecord {
  return isRecord(value) ? value : {};
}

/** Any text, the empty one too. */
export function isText(value: unknown): value is string {
  return typeof value === "string";
}

/** Neither empty nor blank. */
export function isFilledText(value: unknown): value is string {
  return isText(value) && value.trim() !== "";
}

export function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(isText);
}

/** Trimmed; empty when it is no text. */
export function readText(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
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

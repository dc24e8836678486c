// Small checks for what pages send. Each one returns the value in its proper type, or throws an error with the message.
import { isObject, isRecord, type JsonRecord, readText } from "@orvane/forgebay-core/read-value";

export type Fields = JsonRecord;

/** Accepts any object, also an array. */
export function object(value: unknown, message: string): Fields {
  if (!isObject(value)) throw new Error(message);
  return value;
}

export function record(value: unknown, message: string): Fields {
  if (!isRecord(value)) throw new Error(message);
  return value;
}

export function list(value: unknown, message: string): unknown[] {
  if (!Array.isArray(value)) throw new Error(message);
  return value;
}

export function boolean(value: unknown, message: string): boolean {
  if (typeof value !== "boolean") throw new Error(message);
  return value;
}

/** Accepts a text that isn't blank, and returns it trimmed. */
export function text(value: unknown, message: string, maxLength = Number.POSITIVE_INFINITY): string {
  const trimmed = readText(value);
  if (!trimmed || trimmed.length > maxLength) throw new Error(message);
  return trimmed;
}

/** Accepts a text with a length from `min` to `max`, and returns it untrimmed. */
export function exactText(value: unknown, [min, max]: readonly [min: number, max: number], message: string): string {
  if (typeof value !== "string" || value.length < min || value.length > max) throw new Error(message);
  return value;
}

export function finiteNumber(value: unknown, message: string): number {
  if (typeof value !== "number" || !Number.isFinite(value)) throw new Error(message);
  return value;
}

export function oneOf<const Choice extends string>(
  value: unknown,
  choices: readonly Choice[],
  message: string,
): Choice {
  const choice = choices.find((candidate) => candidate === value);
  if (choice === undefined) throw new Error(message);
  return choice;
}

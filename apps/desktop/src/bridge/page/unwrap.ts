import { fieldOf } from "../contract/event-readers.ts";

/** Returns the value of a successful answer. Throws if the answer carries an error, or is invalid. */
export function unwrap<Value>(answer: unknown, readValue: (answer: object) => [Value] | null, invalid: string): Value {
  if (typeof answer === "object" && answer !== null) {
    const { ok, error } = answer as { ok?: unknown; error?: unknown };
    if (ok === false && typeof error === "string") throw new Error(error);
    const value = ok === true ? readValue(answer) : null;
    if (value) return value[0];
  }
  throw new Error(invalid);
}

export function carriedValue(answer: object): [unknown] | null {
  return Object.hasOwn(answer, "value") ? [fieldOf(answer, "value")] : null;
}

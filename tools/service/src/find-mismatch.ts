import { isDeepStrictEqual } from "node:util";
import { isRecord } from "@orvane/forgebay-core/read-value";

/** The expected form of a value: an equal value, one that a function accepts, or a record of such members. */
export type Expected = null | string | number | boolean | undefined | ((value: unknown) => boolean) | ExpectedRecord;
export interface ExpectedRecord {
  [member: string]: Expected;
}

/** The type of a value that matches. */
export type ValueOf<Wanted> = Wanted extends (value: unknown) => value is infer Value
  ? Value
  : Wanted extends (value: unknown) => boolean
    ? unknown
    : Wanted extends ExpectedRecord
      ? { [Member in keyof Wanted]: ValueOf<Wanted[Member]> }
      : Wanted;

/** The path of the first member that is wrong, missing or unexpected; null if there is none. */
export function findMismatch(value: unknown, expected: Expected, path = ""): string | null {
  if (typeof expected === "function") return expected(value) ? null : path;
  if (!isRecord(expected)) return value === expected ? null : path;
  if (!isRecord(value)) return path;
  for (const name of new Set([...Object.keys(expected), ...Object.keys(value)])) {
    const member = Object.hasOwn(expected, name) ? expected[name] : undefined;
    const found = findMismatch(value[name], member, path ? `${path}.${name}` : name);
    if (found !== null) return found;
  }
  return null;
}

export const isBoolean = (value: unknown): value is boolean => typeof value === "boolean";

export const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

export const isOneOf =
  <Choice extends string>(...choices: Choice[]) =>
  (value: unknown): value is Choice =>
    choices.includes(value as Choice);

export const orNull =
  <const Wanted extends Expected>(expected: Wanted) =>
  (value: unknown): value is ValueOf<Wanted> | null =>
    value === null || findMismatch(value, expected) === null;

/** For a member that may be missing. */
export const optional =
  <const Wanted extends Expected>(expected: Wanted) =>
  (value: unknown): value is ValueOf<Wanted> | undefined =>
    value === undefined || findMismatch(value, expected) === null;

/** A number of bytes. Nothing that is sent is empty, so 0 is wrong. */
export const isSize = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0;

export const isSha256 = (value: unknown): value is string => typeof value === "string" && /^[0-9a-f]{64}$/.test(value);

export const isTime = (value: unknown): boolean =>
  typeof value === "string" && !Number.isNaN(Date.parse(value)) && new Date(value).toISOString() === value;

export const isBase64 = (byteCount: number) => (value: unknown) =>
  typeof value === "string" &&
  Buffer.byteLength(value, "base64") === byteCount &&
  Buffer.from(value, "base64").toString("base64") === value;

export const isEqualTo = (wanted: unknown) => (value: unknown) => isDeepStrictEqual(value, wanted);

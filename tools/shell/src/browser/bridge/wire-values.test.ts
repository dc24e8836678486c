/*
 * Tests the encoder and decoder as a pair: `cross` sends a value through `encodeValue`, real JSON
 * text and `decodeValue`, so whatever JSON alone would lose, such as NaN turning into null, shows
 * up as a difference.
 */
import { expect, test } from "vitest";
import { decodeValue, encodeValue, nodeByteText } from "./wire-values.ts";

const cross = (value: unknown) =>
  decodeValue(JSON.parse(JSON.stringify(encodeValue(value, nodeByteText))), nodeByteText);

test("sends values as structured clone does", () => {
  const shared = { list: [1, null] as unknown[] };
  const circle: Record<string, unknown> = { shared, again: shared };
  circle.self = circle;
  const value = {
    circle,
    odd: [undefined, Number.NaN, -0, Number.POSITIVE_INFINITY, 12n, ""],
    times: new Date(5),
    map: new Map<unknown, unknown>([[{ a: 1 }, new Set([new Date(1)])]]),
    slice: new Uint8Array([1, 2, 3, 4]).subarray(1, 3),
    floats: new Float32Array([0.5]),
    buffer: new Uint8Array([9]).buffer,
    pattern: /a"b/gi,
    error: new TypeError("no"),
    marked: { $: "undefined", v: { $: 1 } },
  };
  const result = cross(value) as typeof value;
  expect(result).toEqual(structuredClone(value));
  // `toEqual` compares contents and not identity, so the circular and shared references need
  // `toBe`.
  expect(result.circle.self).toBe(result.circle);
  expect(result.circle.again).toBe(result.circle.shared);
  expect(result.error).toBeInstanceOf(TypeError);
});

test("a field named __proto__ stays a field", () => {
  // `JSON.parse` makes `__proto__` an own field. An object literal would set the prototype instead
  // and leave no such field to send.
  const result = cross(JSON.parse('{"__proto__":{"admin":true}}')) as { admin?: boolean };
  expect(result.admin).toBeUndefined();
  expect(Object.keys(result)).toEqual(["__proto__"]);
});

test.each([
  ["a function", () => 1],
  ["a symbol", Symbol("x")],
  ["a promise", Promise.resolve()],
])("refuses to send %s", (_name, value) => {
  expect(() => cross({ value })).toThrow("An object could not be cloned.");
});

/*
 * Pins down the lenient parsing: text after the leading integer is ignored, blank input gives the
 * default 5, and an expected null means that the call must throw.
 */
import { expect, test } from "vitest";
import { parseNonNegativeIntegerEnv } from "./parse-non-negative-integer-env.ts";

test.each([
  [undefined, 5],
  ["  ", 5],
  ["3", 3],
  [" +7.9", 7],
  ["12abc", 12],
  ["-0", 0],
  ["-1", null],
  ["abc", null],
])("%j reads as %j", (value, number) => {
  const parse = () => parseNonNegativeIntegerEnv("LEVEL", value, 5);
  // `toBe` tells -0 from 0, so the "-0" row passes only if the parser drops the sign.
  if (number === null) expect(parse).toThrow("LEVEL must be set to a non-negative integer when provided.");
  else expect(parse()).toBe(number);
});

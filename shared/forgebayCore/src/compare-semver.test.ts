/*
 * Checks the order of versions, with each pair compared both ways round, so that swapping the
 * arguments must flip the sign.
 */
import { expect, test } from "vitest";
import { compareSemver } from "./compare-semver.ts";

test.each([
  ["1.2.3", " v1.2.3 ", 0],
  ["1.2.3+build.7", "V01.2.3", 0],
  ["1.2.3-", "1.2.3", 0],
  ["1.10.0", "1.9.9", 1],
  ["1.2.3-alpha", "1.2.3", -1],
  ["1.2.3-alpha.2", "1.2.3-alpha.10", -1],
  ["1.2.3-alpha.1", "1.2.3-alpha.beta", -1],
  ["1.2.3-alpha", "1.2.3-alpha.1", -1],
  ["1.2.3-rc-1+a", "1.2.3-rc-2", -1],
  ["1.2", "1.2.0", null],
  ["1.2.3.4", "1.2.3", null],
  ["1.x.3", "1.2.3", null],
  ["", "1.2.3", null],
])("compares %j with %j: %s", (first, second, result) => {
  expect(compareSemver(first, second)).toBe(result);
  // The `&&` keeps null and 0 as they are. A plain `-result` would turn 0 into -0, which `toBe`
  // treats as different.
  expect(compareSemver(second, first)).toBe(result && -result);
});

/*
 * Feeds texts for the port variable to the resolver, which trims blanks, accepts leading zeros and
 * rejects whatever isn't a whole number from 1 to 65535.
 */
import { expect, test } from "vitest";
import { resolveDesktopCdpConfig } from "./remote-debugging.ts";

test.each([
  ["9222", 9222],
  [" 00080 ", 80],
  [" ", null],
  ["0", "error"],
  ["65536", "error"],
  ["+80", "error"],
  ["80a", "error"],
])("reads the debugging port %j as %s", (DESKTOP_CDP_PORT, expected) => {
  const resolve = () => resolveDesktopCdpConfig({ env: { DESKTOP_CDP_PORT }, isPackaged: false });
  if (expected === "error") expect(resolve).toThrow(`expected an integer 1-65535, got "${DESKTOP_CDP_PORT}"`);
  else expect(resolve()?.port ?? null).toBe(expected);
  // Even the invalid texts give null here, as packaging is checked before parsing.
  expect(resolveDesktopCdpConfig({ env: { DESKTOP_CDP_PORT }, isPackaged: true })).toBeNull();
});

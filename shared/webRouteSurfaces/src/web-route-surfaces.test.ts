/*
 * Checks the surface for paths with and without a leading slash, query or fragment, and that
 * prefixes match whole segments and exact letter case.
 */
import { expect, test } from "vitest";
import { resolveWebRouteSurface } from "./web-route-surfaces.ts";

test.each([
  ["desktop", "app"],
  ["/desktop?box=a#/help", "app"],
  ["/t", "app"],
  ["/t/123", "app"],
  ["/tx", "marketing"],
  ["/Desktop", "marketing"],
  ["/docs/start#/desktop", "help"],
  ["", "marketing"],
  ["/", "marketing"],
  ["/signin", "marketing"],
])("%j is on the %s surface", (path, surface) => {
  expect(resolveWebRouteSurface(path)).toBe(surface);
});

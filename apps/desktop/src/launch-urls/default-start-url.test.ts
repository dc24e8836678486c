/*
 * Checks which page is the default start for each runtime profile, and that a bad override throws
 * after it is logged.
 */
import { expect, test, vi } from "vitest";
import { DEFAULT_PROD_START_URL, resolveDefaultStartUrl } from "./default-start-url.ts";

// An accepted override gives only its origin; the path and query are replaced by /desktop. In prod
// even a loopback override is ignored.
test.each([
  ["dev", undefined, "http://localhost:5173/desktop"],
  ["dev", "http://127.0.0.1:3000/some/path?x=1", "http://127.0.0.1:3000/desktop"],
  ["prod", "http://127.0.0.1:3000", DEFAULT_PROD_START_URL],
] as const)("the %s profile with the override %s starts at %s", (runtimeProfile, DESKTOP_START_URL, url) => {
  expect(resolveDefaultStartUrl({ env: { DESKTOP_START_URL }, runtimeProfile })).toBe(url);
});

test("a refused override stops the start and is logged without its secrets", () => {
  const log = vi.spyOn(console, "error").mockReturnValue();
  const env = { DESKTOP_START_URL: "https://me:pw@web.example/?token=1" };
  expect(() => resolveDefaultStartUrl({ env, runtimeProfile: "dev" })).toThrow("only load loopback");
  // Index 2 is the fields object, after the tag and the message.
  expect(log.mock.lastCall?.[2]).toMatchObject({ url: "https://web.example/" });
  log.mockRestore();
});

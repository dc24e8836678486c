/*
 * Checks the boot page's texts, its address in both directions and the limits of the retry delay,
 * with plain values and no window.
 */
import { expect, test } from "vitest";
import {
  buildMainWindowBootPageModel,
  buildMainWindowBootPageUrl,
  computeMainWindowRetryDelayMs,
  isMainWindowBootPageUrl,
} from "./boot-page.ts";

// `toString` is a name that every object inherits, and it must not pass for a phase. The cases
// with 7,999 and 8,000 ms lie on both sides of the limit for a long wait, as do 3 and 4 failures.
test.each([
  [{}, "Opening desktop app…"],
  [{ phase: "toString" }, "Opening desktop app…"],
  [{ phase: "retrying", failureCount: 3, nextRetryDelayMs: 7_999 }, "Retrying desktop app…"],
  [{ phase: "retrying", failureCount: 3, nextRetryDelayMs: 8_000 }, "Still opening desktop app…"],
  [{ phase: "recovering", failureCount: 4 }, "Still reconnecting desktop app…"],
  [{ phase: "reloading", failureCount: 10 }, "Reloading Orvane…"],
])("chooses the boot page's heading for %o", (inputs, heading) => {
  expect(buildMainWindowBootPageModel(inputs).heading).toBe(heading);
});

// "DARK" isn't exactly "dark" and gives the light theme, and a blank title gives the default one.
test("the boot page's URL contains all that the page shows", () => {
  const url = buildMainWindowBootPageUrl({
    pagePath: "/app dir/index.html",
    phase: "reloading-unreachable",
    themeMode: "DARK",
    windowTitle: " ",
  });
  expect(url).toBe(
    "file:///app%20dir/index.html?marker=desktop-main-window-boot&phase=reloading-unreachable&themeMode=light" +
      "&windowTitle=Orvane+Workbench&heading=Can%E2%80%99t+reach+Orvane&message=Check+your+internet+connection." +
      "&retryLabel=Retry+now",
  );
});

test.each([
  ["file:///app%20dir/index.html?marker=desktop-main-window-boot#x", true],
  ["file:///app%20dir/sub/../index.html?marker=desktop-main-window-boot", true],
  ["file:///app%20dir/index.html", false],
  ["file:///app%20dir/other.html?marker=desktop-main-window-boot", false],
  ["https://app.example/app%20dir/index.html?marker=desktop-main-window-boot", false],
  ["file:///%00?marker=desktop-main-window-boot", false],
  ["index.html", false],
  [undefined, false],
])("%s is the boot page's address: %s", (url, expected) => {
  expect(isMainWindowBootPageUrl(url, "/app dir/index.html")).toBe(expected);
});

// The count 2.9 is cut to 2, so the full delay is 2,000 ms and the result is 1,000 to 1,999.
test.each([
  [Number.NaN, 500, 999],
  [-5, 500, 999],
  [2.9, 1_000, 1_999],
  [5, 8_000, 15_999],
  [1_000, 15_000, 29_999],
])("after %d failures the next try is %d to %d ms away", (failures, least, most) => {
  // The least and the greatest random number give both ends of the range.
  expect(computeMainWindowRetryDelayMs(failures, () => 0)).toBe(least);
  expect(computeMainWindowRetryDelayMs(failures, () => 1 - Number.EPSILON)).toBe(most);
});

/*
 * Checks the title bar arithmetic by itself, then through a client with fake windows, where the
 * page's chrome state and the native window's options have to match.
 */
import { expect, test } from "vitest";
import { openTestClient } from "./testing/open-test-client.ts";
import { useFakeTime } from "./testing/use-fake-time.ts";
import { buildDesktopWindowChromeState, resolveMainWindowChromeOptions } from "./window-chrome.ts";

useFakeTime();

// At zoom 1.25 the bar is 11 points taller, so y is 16 + 5.5 = 21.5, rounded to 22; below zoom 1
// the shift is negative.
test.each([
  [1, { x: 16, y: 16 }],
  [1.5, { x: 24, y: 27 }],
  [1.25, { x: 20, y: 22 }],
  [0.75, { x: 12, y: 11 }],
  [0.5, { x: 8, y: 5 }],
])("at zoom %d the macOS window buttons keep to the middle of the page's title bar", (zoomFactor, position) => {
  expect(resolveMainWindowChromeOptions("darwin", zoomFactor).trafficLightPosition).toEqual(position);
});

test.each([
  ["darwin", { titleBarStyle: "hiddenInset", leadingInsetWidth: 56 }, { x: 24, y: 27 }],
  ["linux", { titleBarStyle: "default", leadingInsetWidth: 0 }, null],
] as const)("on %s the page and the window agree on the title bar", (platform, chrome, zoomedPosition) => {
  expect(buildDesktopWindowChromeState(platform, { zoomFactor: 1.5 })).toEqual({
    isDevApp: false,
    platform,
    zoomFactor: 1.5,
    ...chrome,
  });
  const client = openTestClient({ platform });
  client.runtime.createMainWindow();
  const window = client.mainWindow();
  // Off macOS the window gets no title bar option at all, although the page is told "default".
  expect(window.options.titleBarStyle).toBe(platform === "darwin" ? "hiddenInset" : undefined);
  window.page.zoomFactor = 1.5;
  client.runtime.syncMainWindowZoom();
  expect(window.buttonPosition).toEqual(zoomedPosition);
  // The page hears of the zoom on both platforms, even where no buttons move.
  expect(window.page.sent).toEqual([["desktop-shell:window-zoom-changed", 1.5]]);
  window.destroy();
});

/*
 * Drives the find bar through a test client and reads back what the searched page, the bar's page
 * and its view were told. `openFindBar` opens the bar at a given zoom and width, and `tell` plays
 * the messages that the bar's own page would send. The tests cover which results reach the bar,
 * where the focus goes on closing, recovery from a crash, and the bar's bounds.
 */
import { expect, test } from "vitest";
import { openTestClient, START_URL, settle } from "./testing/open-test-client.ts";
import { useFakeTime } from "./testing/use-fake-time.ts";

useFakeTime();

async function openFindBar({ zoom = 1, contentWidth = 1200 } = {}) {
  const client = openTestClient();
  const window = await client.openPresentedWindow();
  // Width and zoom have to be set before the bar opens, because opening it computes the bounds
  // from both.
  Object.assign(window, { contentWidth });
  window.page.zoomFactor = zoom;
  const setOpen = (open: boolean) => client.runtime.setMainWindowFindBarOpen(window.page.platform, open);
  setOpen(true);
  const view = window.views.at(-1)!;
  const bar = view.webContents;
  return {
    bar,
    client,
    page: window.page,
    setOpen,
    tell: (message: string, payload?: unknown) => bar.ipc.emit(`find-bar:${message}`, {}, payload),
    view,
  };
}

test("a search shows the results of the last query only", async () => {
  const { bar, page, tell } = await openFindBar();
  const found = (requestId: number) =>
    page.emit("found-in-page", {}, { requestId, matches: 3, activeMatchOrdinal: 1, finalUpdate: true });
  tell("query", "on");
  tell("query", "one");
  // The repeated query is ignored, so that the search keeps its current match. The step with "yes"
  // and the query 5 have the wrong type and are dropped as well, which leaves three searches.
  tell("query", "one");
  tell("step", { query: "one", forward: false });
  tell("step", { query: "one", forward: "yes" });
  tell("query", 5);
  expect(page.finds).toEqual([
    { text: "on", options: { findNext: true } },
    { text: "one", options: { findNext: true } },
    { text: "one", options: { findNext: false, forward: false } },
  ]);
  // Result 1 belongs to a replaced search and is dropped; result 3 belongs to the latest and is
  // passed on. The empty query then forgets the latest request, so the same result no longer gets
  // through.
  found(1);
  found(3);
  tell("query", "");
  found(3);
  const result = { query: "one", matches: 3, activeMatchOrdinal: 1, finalUpdate: true };
  expect(bar.sent).toEqual([["find-bar:result", result]]);
  expect(page.finds.at(-1)).toBe("clearSelection");
});

test("closing ends the search and gives back the focus that the bar had", async () => {
  const { bar, client, page, setOpen, tell, view } = await openFindBar();
  await settle();
  page.isFocusedPage = false;
  tell("close");
  expect([view.isVisibleView, page.isFocusedPage, page.finds]).toEqual([false, true, ["keepSelection"]]);
  // Once the bar is closed, a late query starts no search and a second close does nothing, so the
  // list still holds one entry.
  tell("query", "late");
  setOpen(false);
  expect(page.finds).toHaveLength(1);

  setOpen(true);
  // Only the second opening sends this message, because the bar's page had not loaded at the
  // first.
  expect(bar.sent).toEqual([["find-bar:opened"]]);
  expect(client.mainWindow().views.at(-1)).toBe(view);
  // A navigation in a frame leaves the bar open, but one of the main frame closes it, even within
  // the same document.
  page.emit("did-start-navigation", { url: "https://frame.example/", isMainFrame: false, isSameDocument: false });
  expect(view.isVisibleView).toBe(true);
  Object.assign(page, { isFocusedPage: false });
  // The bar has no focus this time, so closing it must not move the focus to the page.
  bar.isFocusedPage = false;
  page.emit("did-start-navigation", { url: `${START_URL}/a`, isMainFrame: true, isSameDocument: true });
  expect([view.isVisibleView, page.isFocusedPage]).toEqual([false, false]);

  expect(client.runtime.setMainWindowFindBarOpen(bar.platform, true)).toBe(false);
  client.mainWindow().destroy();
  expect(bar.isDestroyed()).toBe(true);
});

test("a find bar that crashes gives back the keyboard focus, and has a new page when it is opened again", async () => {
  const { bar, client, page, setOpen } = await openFindBar();
  await settle();
  page.isFocusedPage = false;
  // The crash closes the bar first, which returns the focus, and then drops the view, so the next
  // opening has to create another.
  bar.emit("render-process-gone", {}, { reason: "crashed", exitCode: 5 });
  expect(page.isFocusedPage).toBe(true);
  setOpen(true);
  const view = client.mainWindow().views.at(-1)!;
  expect([view.isVisibleView, view.webContents === bar, bar.isDestroyed()]).toEqual([true, false, true]);
});

// At zoom 1.25 the width is 500 and the right margin 2.5 rounds to 3, so x is 1000 - 500 - 3 =
// 497. In the 300 wide area the width is capped at 300, and x would be -2 but is held at 0.
test.each([
  [1, 1200, { x: 798, y: 48, width: 400, height: 56 }],
  [1.25, 1000, { x: 497, y: 60, width: 500, height: 70 }],
  [1.5, 1200, { x: 597, y: 72, width: 600, height: 84 }],
  [1, 300, { x: 0, y: 48, width: 300, height: 56 }],
])(
  "at zoom %d in a content area %d wide the bar stands in the top right corner",
  async (zoom, contentWidth, bounds) => {
    const { bar, view } = await openFindBar({ zoom, contentWidth });
    await settle();
    expect([view.bounds, bar.zoomFactor]).toEqual([bounds, zoom]);
  },
);

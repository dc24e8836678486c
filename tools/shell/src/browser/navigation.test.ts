/*
 * Checks which navigation events a page raises, in which order, and how `loadURL` settles, against
 * a local server and a real Chromium. Most tests call `open` for a window whose events are
 * recorded as short texts, then use `during` to run one action and compare the events that follow.
 * The server's `requests` show what Chromium really asked for, which matters where a navigation or
 * a new window is refused.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { recordEvents, startTestBrowser } from "./testing/start-test-browser.ts";

const { browser, requests, serve, writeFile } = startTestBrowser();

interface Details {
  url: string;
  isMainFrame: boolean;
  isSameDocument?: boolean;
}

function open() {
  const window = new browser.BrowserWindow();
  onTestFinished(() => window.destroy());
  const { webContents } = window;
  // Cuts off scheme, host and port, so the expected texts don't depend on the server's port. Other
  // addresses, such as mailto, stay whole.
  const path = (url: string) => url.replace(/^https?:\/\/[^/]+/, "");
  const describe = ({ url, isMainFrame, isSameDocument }: Details) =>
    [path(url), isMainFrame ? "" : "in a frame", isSameDocument ? "same document" : ""].filter(Boolean).join(" ");
  const failure = (_event: unknown, code: number, name: string, url: string, isMainFrame: boolean) =>
    [code, name, path(url), isMainFrame ? "" : "in a frame"].filter(Boolean).join(" ");
  // The text that a function returns follows the event's name, and undefined leaves the name
  // alone. "still loading" would show up in a comparison if the page stopped too early.
  const events = recordEvents(webContents, {
    "did-start-navigation": describe,
    "will-navigate": describe,
    "will-redirect": describe,
    "did-navigate": (_event, url) => path(url),
    "did-navigate-in-page": (_event, url) => path(url),
    "dom-ready": () => undefined,
    "did-finish-load": () => undefined,
    "did-fail-provisional-load": failure,
    "did-fail-load": failure,
    "did-stop-loading": () => (webContents.isLoadingMainFrame() ? "still loading" : undefined),
  });
  /** Returns the events that come until the page is quiet again. */
  const during = async (action: () => unknown, last = "did-stop-loading") => {
    // Emptied in place, because the recorder goes on writing to this same array. For that reason
    // the caller gets a copy at the end.
    events.length = 0;
    await action();
    await vi.waitFor(() => expect(events.at(-1)).toMatch(last));
    return [...events];
  };
  // The last argument runs the script as a user gesture, so the click counts as a person's.
  const click = (id: string) => webContents.executeJavaScript(`document.getElementById("${id}").click()`, true);
  return { window, webContents, events, during, click };
}

test("a window has its page's name, also when the page renames itself", async () => {
  const { webContents, window } = open();
  const titles: string[] = [];
  window.on("page-title-updated", (_event, title) => titles.push(title));
  await webContents.loadURL(await serve("/named"));
  for (const title of ["One", "Two"]) {
    await webContents.executeJavaScript(`document.title = "${title}"`);
    // Waits for each title before it sets the next one, so both have to be reported.
    await vi.waitFor(() => expect(titles.at(-1)).toBe(title));
  }
  // "/named" is the page's first title. The page's address isn't reported as a title before that.
  expect(titles).toEqual(["/named", "One", "Two"]);
});

/**
 * How the load of a whole document ends. A move within a document has only the last of these.
 */
const FINISHED = ["dom-ready", "did-finish-load", "did-stop-loading"];

test("loads, links, redirects and moves within a document raise events in Electron's order", async () => {
  const { webContents, during, click } = open();
  await serve("/redirect", (_request, response) => response.writeHead(302, { location: "/b" }).end());
  await serve("/b");
  const a = await serve("/a", `<a id=b href="/b">b</a><a id=r href="/redirect">r</a>`);

  expect(webContents.getURL()).toBe("");
  // Not awaited yet: the address and the loading state must be right as soon as `loadURL` has been
  // called.
  const loading = webContents.loadURL(a);
  expect([webContents.getURL(), webContents.isLoadingMainFrame()]).toEqual([a, true]);
  expect(await during(() => loading)).toEqual(["did-start-navigation /a", "did-navigate /a", ...FINISHED]);
  expect(webContents.isLoadingMainFrame()).toBe(false);

  // "will-navigate" comes for the page's own link, but is missing from the `loadURL` above.
  expect(await during(() => click("b"))).toEqual([
    "did-start-navigation /b",
    "will-navigate /b",
    "did-navigate /b",
    ...FINISHED,
  ]);
  // The click has left for "/b", which has no link to the redirect, so the first page is loaded
  // again.
  await during(() => webContents.loadURL(a));
  expect(await during(() => click("r"))).toEqual([
    "did-start-navigation /redirect",
    "will-navigate /redirect",
    "will-redirect /b",
    "did-navigate /b",
    ...FINISHED,
  ]);
  expect(await during(() => webContents.executeJavaScript("history.pushState(0, '', '/pushed')"))).toEqual([
    "did-start-navigation /pushed same document",
    "did-navigate-in-page /pushed",
    "did-stop-loading",
  ]);
  // Only the fragment differs, so the document stays. The reload after it must keep the fragment
  // and still load the whole document.
  await during(() => webContents.loadURL(`${webContents.getURL()}#part`));
  expect(await during(() => webContents.reload())).toEqual([
    "did-start-navigation /pushed#part",
    "did-navigate /pushed#part",
    ...FINISHED,
  ]);
});

test("a window's history leaves out Chromium's blank page, but has what the first page pushes at once", async () => {
  const { webContents } = open();
  // Waits until Chromium's own blank page is there.
  await webContents.executeJavaScript("0");
  await webContents.loadURL(await serve("/late"));
  await expect.poll(() => webContents.executeJavaScript("history.length")).toBe(1);

  const other = open().webContents;
  await other.executeJavaScript("0");
  const pushing = await serve("/pushing", `<script>history.pushState(0, "", "/pushed")</script>`);
  await other.loadURL(pushing);
  // Going back from "/pushed" can reach the first address only if the push during the load made an
  // entry of its own.
  await other.executeJavaScript("history.back()");
  await expect.poll(() => other.getURL()).toBe(pushing);
});

test("the client can refuse a page's navigations and all redirects, but is not asked about its own loads", async () => {
  const { window, webContents, during, click } = open();
  const a = await serve("/refuse", `<a id=no href="/no">no</a><a id=mail href="mailto:a@b.example">m</a>`);
  await serve("/elsewhere", (_request, response) => response.writeHead(302, { location: "/no" }).end());
  await during(() => webContents.loadURL(a));
  webContents.on("will-navigate", (event) => event.preventDefault());
  webContents.on("will-redirect", (event) => event.preventDefault());

  // A refused navigation still starts and stops, but there is no "did-navigate" between.
  expect(await during(() => click("no"))).toEqual([
    "did-start-navigation /no",
    "will-navigate /no",
    "did-stop-loading",
  ]);
  expect(await during(() => click("mail"))).toContain("will-navigate mailto:a@b.example");
  const elsewhere = new URL("/elsewhere", a).href;
  // The client's own load isn't stopped by the "will-navigate" listener, but its redirect is, and
  // that makes the load fail. The earlier page stays, as the next check shows.
  await expect(window.loadURL(elsewhere)).rejects.toThrow(`ERR_FAILED (-2) loading '${elsewhere}'`);
  expect([webContents.getURL(), await webContents.executeJavaScript("document.title")]).toEqual([a, "/refuse"]);
  expect(requests).not.toContain("/no");
});

test("a failed load has Chromium's error code, and a load that another one replaces is aborted", async () => {
  const { window, webContents, events, during } = open();
  // Takes a free port and gives it up again, so that nothing listens there and the connection is
  // refused.
  const closed = createServer().listen(0, "127.0.0.1");
  await new Promise((resolve) => closed.once("listening", resolve));
  const refused = `http://127.0.0.1:${(closed.address() as AddressInfo).port}/`;
  await new Promise((resolve) => closed.close(resolve));
  // Never answers, so this load stays open until another replaces it.
  const hanging = await serve("/hanging", () => {});

  await expect(window.loadURL(refused)).rejects.toThrow(`ERR_CONNECTION_REFUSED (-102) loading '${refused}'`);
  await vi.waitFor(() => expect(events.at(-1)).toBe("did-stop-loading"));
  expect(events).toEqual([
    "did-start-navigation /",
    "did-fail-provisional-load -102 ERR_CONNECTION_REFUSED /",
    "did-fail-load -102 ERR_CONNECTION_REFUSED /",
    "did-finish-load",
    "did-stop-loading",
  ]);
  // The failed address stays the current one, so a reload tries it again and fails in the same
  // way.
  expect(webContents.getURL()).toBe(refused);
  expect(await during(() => webContents.reload())).toContain("did-fail-load -102 ERR_CONNECTION_REFUSED /");

  const first = window.loadURL(hanging);
  // The second load must interrupt one that is under way, so the test waits until the server has
  // the first request.
  await vi.waitFor(() => expect(requests).toContain("/hanging"));
  const second = window.loadURL(await serve("/second"));
  await expect(first).rejects.toThrow("ERR_ABORTED (-3)");
  await second;
  await expect(window.loadURL("http://")).rejects.toThrow("ERR_INVALID_URL (-300)");
  expect(await webContents.executeJavaScript("document.title")).toBe("/second");
});

test("a load fails if its response breaks off in the middle of the document", async () => {
  const { window, during } = open();
  const cut = await serve("/cut", (_request, response) => {
    // Promises 9,000 bytes but sends 15 + 900 × 5 = 4,515 before the connection breaks. The
    // headers have arrived by then, so "did-navigate" comes before the failure.
    response.writeHead(200, { "content-type": "text/html", "content-length": 9_000 });
    response.write(`<!doctype html>${"half ".repeat(900)}`, () => response.destroy());
  });
  // The rejection is expected from the start, before `during` waits for the events, so it can't go
  // unhandled.
  const loading = expect(window.loadURL(cut)).rejects.toThrow(`ERR_FAILED (-2) loading '${cut}'`);
  expect(await during(() => loading)).toEqual([
    "did-start-navigation /cut",
    "did-navigate /cut",
    "did-fail-load -2 ERR_FAILED /cut",
    "did-stop-loading",
  ]);
});

test("a page reports that its process has crashed, and loads again", async () => {
  const { window, webContents } = open();
  const url = await serve("/crash");
  await window.loadURL(url);
  // Listens before the crash is caused, or the event could be missed.
  const gone = new Promise((resolve) => webContents.once("render-process-gone", (_event, details) => resolve(details)));
  // This load can't succeed, and its outcome doesn't matter: the test waits for the event instead.
  window.loadURL("chrome://crash").catch(() => {});
  expect(await gone).toEqual({ reason: "crashed", exitCode: expect.any(Number) });
  await window.loadURL(url);
  expect(await webContents.executeJavaScript("document.title")).toBe("/crash");
});

test("a page can't open windows, and nothing is requested for them", async () => {
  const { window, webContents, click } = open();
  const asked: string[] = [];
  webContents.setWindowOpenHandler(({ url }) => {
    asked.push(new URL(url).pathname);
    return { action: "deny" };
  });
  await window.loadURL(
    await serve(
      "/opener",
      `<a id=link href="/from-link" target=_blank>x</a><form action="/from-form" target=_blank><button id=form></form>`,
    ),
  );
  expect(await webContents.executeJavaScript("window.open('/from-script')", true)).toBeNull();
  await click("link");
  await click("form");
  // The handler may be asked only after the click's script has returned, so the test waits for all
  // three.
  await vi.waitFor(() => expect(asked).toEqual(["/from-script", "/from-link", "/from-form"]));
  // Loads another page before the check, which gives a stray request time to reach the server.
  await window.loadFile(writeFile("after.html", "after"));
  expect(requests.filter((path) => path.startsWith("/from-"))).toEqual([]);
  // Counts one window because `open` has the windows of earlier tests destroyed when they finish.
  expect(browser.BrowserWindow.getAllWindows()).toHaveLength(1);
});

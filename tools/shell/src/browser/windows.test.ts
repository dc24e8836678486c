/*
 * Tests windows, views, focus, closing, pictures and zoom in a real browser. All tests share the
 * browser started at the top, so its app events pile up from test to test, and checks look at the
 * latest. `open` makes a window that records its events and is destroyed at the end of its test. A
 * window's own state changes at once, while its page and its listeners learn of it later, which is
 * why many checks wait.
 */
import { PNG } from "pngjs";
import { expect, onTestFinished, test, vi } from "vitest";
import type { PlatformWebContents } from "../../../../apps/desktop/src/platform/web-contents.ts";
import type { PlatformWindow, WindowOptions } from "../../../../apps/desktop/src/platform/windows.ts";
import { startTestBrowser } from "./testing/start-test-browser.ts";

const { browser, appEvents, serve, writeFile } = startTestBrowser();

function open(options: WindowOptions = {}): { window: PlatformWindow; events: string[] } {
  const window = new browser.BrowserWindow({ width: 640, height: 480, ...options });
  onTestFinished(() => {
    if (!window.isDestroyed()) window.destroy();
  });
  const events: string[] = [];
  // Spread from two arrays into one list. An event that isn't named here, such as "move", doesn't
  // show up in `events`.
  for (const event of [
    ...["blur", "close", "closed", "enter-full-screen", "focus", "hide", "leave-full-screen", "maximize"],
    ...["minimize", "resize", "restore", "show", "unmaximize"],
  ]) {
    (window.on as (event: string, listener: () => void) => void)(event, () => events.push(event));
  }
  return { window, events };
}

const page = (contents: PlatformWebContents, code: string) => contents.executeJavaScript(code);

test("a window keeps its state, reports changes by events, and shows the state to its page", async () => {
  const { window, events } = open({ minWidth: 600 });
  await window.loadURL(await serve("/state"));
  const state = () =>
    page(window.webContents, "[innerWidth, innerHeight, document.visibilityState, document.hasFocus()]");
  // Polls, because a new size, visibility or focus reaches the page's process some time after the
  // call.
  const becomes = (expected: unknown[]) => vi.waitFor(async () => expect(await state()).toEqual(expected));
  await becomes([640, 480, "visible", true]);

  window.maximize();
  expect([window.isMaximized(), window.getBounds(), window.getNormalBounds()]).toEqual([
    true,
    { x: 0, y: 30, width: 1920, height: 1050 },
    { x: 640, y: 315, width: 640, height: 480 },
  ]);
  window.setFullScreen(true);
  await becomes([1920, 1080, "visible", true]);
  // The window was maximised before full screen, so that is the mode it returns to.
  window.setFullScreen(false);
  expect(window.isMaximized()).toBe(true);
  window.restore();
  // The width of 100 is raised to the `minWidth` of 600, while the height of 500 is taken as it
  // is.
  window.setBounds({ width: 100, height: 500 });
  await becomes([600, 500, "visible", true]);
  window.minimize();
  // A minimised window still counts as visible to the client, although its page is told that it's
  // hidden.
  expect([window.isMinimized(), window.isVisible(), window.isFocused()]).toEqual([true, true, false]);
  await becomes([600, 500, "hidden", false]);
  window.restore();
  window.hide();
  window.show();
  await becomes([600, 500, "visible", true]);
  // The first `restore` undoes the maximising, so it shows up as "unmaximize"; the second follows
  // `minimize` and gives "restore focus". "resize" is left out because it comes with each change
  // of mode or size.
  expect(events.filter((event) => event !== "resize").join(" ")).toBe(
    "focus maximize enter-full-screen leave-full-screen unmaximize minimize blur restore focus hide blur show focus",
  );
});

test("the focus moves between windows, and a child window closes with its parent", async () => {
  const { window: first, events } = open();
  const { window: child } = open({ parent: first, show: false });
  expect(browser.BrowserWindow.getFocusedWindow()).toBe(first);
  child.showInactive();
  expect(first.isFocused()).toBe(true);
  child.focus();
  expect([first.isFocused(), browser.webContents.getFocusedWebContents()]).toEqual([false, child.webContents]);
  // Both events are announced in microtasks, so they aren't there yet when `focus` returns.
  await vi.waitFor(() => expect(events).toEqual(["focus", "blur"]));
  expect(appEvents.findLast(({ event }) => event === "browser-window-focus")?.args[1]).toBe(child);
  child.hide();
  first.focus();
  first.destroy();
  // The child goes within the same call, as it listens for its parent's "closed".
  expect([child.isDestroyed(), browser.BrowserWindow.getAllWindows()]).toEqual([true, []]);
  expect(appEvents.at(-1)?.event).toBe("window-all-closed");
  expect(() => child.show()).toThrow("Object has been destroyed");
  expect(() => child.webContents).toThrow("Object has been destroyed");
});

test("a window closes only when neither the client nor the page objects", async () => {
  const { window, events } = open();
  await window.loadURL(await serve("/stubborn", `<script>onbeforeunload = (event) => event.preventDefault()</script>`));
  // Chromium lets a page object to its unloading only after a person has interacted with it, so
  // without the click the page's handler would have no effect.
  await browser.input.click(window.webContents.id, { x: 5, y: 5 });
  // Refuses just the first attempt. The second gets past the client and fails because of the page,
  // and so "close" is recorded twice.
  window.once("close", (event) => event.preventDefault());
  expect(await browser.closeAllWindows()).toBe(false);
  expect(await browser.closeAllWindows()).toBe(false);
  expect([window.isDestroyed(), events.filter((event) => event === "close")]).toEqual([false, ["close", "close"]]);
  // Preventing the default here overrules the page: its objection is ignored and the window
  // closes.
  window.webContents.on("will-prevent-unload", (event) => event.preventDefault());
  expect(await browser.closeAllWindows()).toBe(true);
  expect([window.isDestroyed(), events.at(-1)]).toEqual([true, "closed"]);

  const { window: other, events: otherEvents } = open();
  await other.loadURL(await serve("/stubborn"));
  other.destroy();
  // The prefix matches both "close" and "closed", so this also proves that `destroy` emits no
  // "close".
  expect(otherEvents.filter((event) => event.startsWith("close"))).toEqual(["closed"]);
});

test("views lie over the window's page, with pages, sizes and focus of their own", async () => {
  const { window } = open({ width: 200, height: 100 });
  await window.loadFile(writeFile("below.html", "<body style='background: #f00'>"));
  const view = new browser.WebContentsView();
  // A closing window just hides its views, so the view's page has to be closed separately.
  onTestFinished(() => view.webContents.close());
  view.setBounds({ x: 50, y: 20, width: 100, height: 60 });
  window.contentView.addChildView(view);
  await view.webContents.loadFile(writeFile("above.html", "<body style='background: #00f'>"));
  expect(await page(view.webContents, "[innerWidth, innerHeight]")).toEqual([100, 60]);
  expect(browser.BrowserWindow.fromWebContents(view.webContents)).toBe(window);

  const colors = async () => {
    const { data, width } = PNG.sync.read(await browser.picture(window.id));
    // Samples row 30 at columns 10 and 60. The view covers columns 50 to 149 and rows 20 to 79, so
    // the first pixel belongs to the window's page and the second to the view. In a picture 200
    // wide, the first starts at byte (30 * 200 + 10) * 4 = 24040.
    return [10, 60].map((x) => data.subarray((30 * width + x) * 4, (30 * width + x) * 4 + 3).toString("hex"));
  };
  expect(await colors()).toEqual(["ff0000", "0000ff"]);
  view.webContents.focus();
  expect([view.webContents.isFocused(), window.webContents.isFocused()]).toEqual([true, false]);
  view.setVisible(false);
  expect(await colors()).toEqual(["ff0000", "ff0000"]);
  // Hiding the view that had the keyboard gives it back to the window's page.
  expect(window.webContents.isFocused()).toBe(true);
  await vi.waitFor(async () => expect(await page(view.webContents, "document.visibilityState")).toBe("hidden"));
  const quiet = new browser.WebContentsView({ webPreferences: { focusOnNavigation: false } });
  window.contentView.addChildView(quiet);
  await quiet.webContents.loadFile(writeFile("quiet.html", "x"));
  expect(window.webContents.isFocused()).toBe(true);
  // This view is still hidden, yet loading a page in it takes the focus, unlike in the view with
  // `focusOnNavigation` off.
  await view.webContents.loadFile(writeFile("loud.html", "x"));
  expect(view.webContents.isFocused()).toBe(true);
  // The client may still change its views when the window's page is destroyed. That must not fail.
  window.webContents.once("destroyed", () => view.setVisible(true));
  window.destroy();
});

test("pictures show the part to which a zoomed page is scrolled", async () => {
  const { window } = open({ width: 200, height: 100 });
  const stripes = "body { margin: 0; height: 500px; background: linear-gradient(#f00 150px, #00f 150px) }";
  await window.loadFile(writeFile("scrolled.html", `<!doctype html><style>${stripes}</style>`));
  window.webContents.zoomFactor = 2;
  await vi.waitFor(async () => expect(await page(window.webContents, "innerWidth")).toBe(100));
  await page(window.webContents, "scrollTo(0, 125)");
  const { data, width } = PNG.sync.read(await browser.picture(window.id));
  // At zoom 2 the window shows 50 CSS pixels of height, from 125 to 175. Row 10 is then at 125 + 5
  // = 130, in the red part, and row 90 at 125 + 45 = 170, past the edge at 150 and so blue.
  const colors = [10, 90].map((y) => data.subarray(y * width * 4, y * width * 4 + 3).toString("hex"));
  expect(colors).toEqual(["ff0000", "0000ff"]);
});

test("a window's picture can be taken while its page loads a new document", async () => {
  const { window } = open();
  const pictures: Promise<Buffer>[] = [];
  const url = await serve("/pictured", (_request, response) => {
    // Starts the pictures while the browser still waits for the answer, so they overlap with the
    // change of documents. Three for each of the two loads make six.
    pictures.push(...Array.from({ length: 3 }, () => browser.picture(window.id)));
    response.end("<!doctype html>");
  });
  await window.loadURL(url);
  await window.loadURL(url);
  expect(await Promise.all(pictures)).toHaveLength(6);
});

test("pages of one host share their zoom", async () => {
  const [{ window: first }, { window: second }] = [open(), open()];
  const url = await serve("/zoom");
  await Promise.all([first.loadURL(url), second.loadURL(url)]);
  first.webContents.zoomFactor = 2;
  expect(second.webContents.zoomFactor).toBe(2);
  const size = "[innerWidth, devicePixelRatio]";
  // The window is 640 wide, so at zoom 2 the page has 320 CSS pixels.
  await vi.waitFor(async () => expect(await page(second.webContents, size)).toEqual([320, 2]));
  // A file doesn't belong to the server's host, so the zoom of 2 doesn't apply to it.
  await second.loadFile(writeFile("unzoomed.html", "x"));
  expect(second.webContents.zoomFactor).toBe(1);
  expect(await page(second.webContents, size)).toEqual([640, 1]);
});

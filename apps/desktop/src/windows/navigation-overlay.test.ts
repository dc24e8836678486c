/*
 * Drives the whole client against a fake service, fake pages and a fake clock, and checks when the
 * navigation overlay covers the window and when it goes. A test sets how the service answers,
 * starts a navigation, moves the clock to a deadline, then reads the overlay's state or the logged
 * reasons. The answer has to be set before the request it is meant for. `reasons` collects
 * information before warnings, so a cancellation comes ahead of a failure that was logged earlier.
 */
import { expect, test, vi } from "vitest";
import type { FakePage, PageAnswer } from "./testing/fake-page.ts";
import { openTestClient, phaseOf, START_URL, settle } from "./testing/open-test-client.ts";
import { useFakeTime } from "./testing/use-fake-time.ts";

useFakeTime();

/** Why the overlay gave up, and why it asked for a recovery. */
const reasons = () =>
  [...vi.mocked(console.info).mock.calls, ...vi.mocked(console.warn).mock.calls]
    .filter(([, event]) => /overlay canceled|presentation unavailable/.test(event))
    .map(([, , fields]) => fields.reason);

test("the overlay covers a slow reload, tells if the service answers, and offers a retry that works once", async () => {
  const client = openTestClient();
  const window = await client.openPresentedWindow();
  expect(client.overlay().isShown).toBe(false);
  client.service.answer = () => "hang";
  // Set before the reload, because the overlay copies the zoom when it is shown.
  window.page.zoomFactor = 1.5;
  client.runtime.reloadWindow(null);
  const { view } = client.overlay();
  // The window isn't focused yet, and the overlay takes the keyboard only in a focused window.
  expect([view.webContents.zoomFactor, view.webContents.isFocused()]).toEqual([1.5, false]);
  // Without the focus on the overlay, keys would go to the hidden page.
  window.focus();
  expect(view.webContents.isFocused()).toBe(true);
  const retry = (page: FakePage) => client.runtime.retryMainWindowLoadFromNavigationOverlay(page.platform);
  expect(client.overlay()).toMatchObject({ isShown: true, phase: "reloading" });
  expect(view.bounds).toEqual({ x: 0, y: 0, width: 1200, height: 800 });
  expect(retry(view.webContents)).toBe(false);

  // Spies only from here, so the first status page isn't counted. A later probe with the same
  // result loads nothing, since the phase is unchanged, which leaves one entry for each phase.
  const statusPages = vi.spyOn(view.webContents, "loadURL");
  await vi.advanceTimersByTimeAsync(10_000);
  client.service.isUp = false;
  await vi.advanceTimersByTimeAsync(5_000);
  expect(statusPages.mock.calls.map(([url]) => phaseOf(url))).toEqual(["reloading-slow", "reloading-unreachable"]);

  client.service.isUp = true;
  client.service.answer = () => "document";
  // The service is up again, but the request comes from the covered page and not from the
  // overlay's own.
  expect(retry(window.page)).toBe(false);
  window.blur();
  expect(retry(view.webContents)).toBe(true);
  expect(client.overlay().isShown).toBe(false);
  await settle();
  expect(window.page.getURL()).toBe(START_URL);
  expect(retry(view.webContents)).toBe(false);

  client.runtime.reportMainWindowRendererPresentationReady(START_URL);
  // The window lost the focus before the retry, so hiding the overlay mustn't focus the page; that
  // happens when the user comes back.
  expect(window.page.isFocused()).toBe(false);
  window.focus();
  expect(window.page.isFocused()).toBe(true);
});

test("a load that the service never answers starts over", async () => {
  const client = openTestClient();
  const { page } = await client.openPresentedWindow();
  client.service.answer = () => "hang";
  page.reload();
  await settle();
  // Helps only new requests: the one above stays unanswered. Once it is older than
  // LONGEST_PROBE_MS, the next successful probe cancels it and loads the web application again.
  client.service.answer = () => "document";
  await vi.advanceTimersByTimeAsync(30_000);
  expect(client.overlay().phase).toBe("reloading-slow");
  await vi.advanceTimersByTimeAsync(10_000);
  expect([page.getURL(), client.overlay().isShown, reasons()]).toEqual([START_URL, false, ["unanswered"]]);
});

test("a ready report counts only for its own document, and removes the overlay even during the load", async () => {
  const client = openTestClient();
  client.service.answer = () => "endless document";
  client.runtime.createMainWindow();
  const report = client.runtime.reportMainWindowRendererPresentationReady;
  const answers: unknown[] = [];
  // Each document adds two values, the report's answer and then whether the overlay is still up.
  // The boot page gives false and false; the web application gives true and false, since accepting
  // the report removes the overlay.
  client.mainWindow().page.on("did-navigate", (_event, url) => answers.push(report(url), client.overlay().isShown));
  await settle();
  // The boot page is not the web application.
  expect(answers).toEqual([false, false, true, false]);
  // The first accepted report ended the tracking, so a repeat has nothing to complete.
  expect(report(START_URL)).toBe(false);

  const { page } = client.mainWindow();
  // The client stops this navigation. Chromium doesn't report that while the current page still loads.
  page.follow("https://docs.example/");
  client.runtime.requestMainWindowEvent("desktop-auth:request-sign-out");
  expect(client.runtime.requestMainWindowNavigation("/desktop?box=one")).toBe(true);
  expect(page.sent.map(([channel]) => channel).slice(-2)).toEqual([
    "desktop-auth:request-sign-out",
    "desktop-shell:navigate",
  ]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([client.overlay().isShown, page.getURL()]).toEqual([false, START_URL]);

  client.runtime.reloadWindow(null);
  // The old document's last report comes after the reload has begun.
  expect([page.reloads, report(START_URL), client.overlay().isShown]).toEqual([1, false, true]);
});

/**
 * Marks a page whose own code has begun. With the contract mark alone, the page is given up at the
 * first deadline, after 1,000 ms instead of 30,000.
 */
const started = { "data-desktop-bootstrap-contract": "1", "data-desktop-bootstrap-started": "true" };

test.each([
  ["shows text", { root: { textContent: "Hello" } }, 1_000, null],
  [
    "never starts its own code",
    { root: { attributes: { "data-desktop-bootstrap-contract": "1" } } },
    1_000,
    "renderer static bootstrap did not start",
  ],
  [
    "starts and stays empty",
    { root: { attributes: started } },
    30_000,
    "renderer presentation root remained empty through startup grace",
  ],
  ["has no root", { root: null }, 30_000, "renderer presentation root remained empty through startup grace"],
  ["hangs", { isResponsive: false }, 30_000, "renderer presentation probe timed out"],
])("the overlay doesn't stay over a document that reports nothing and %s", async (_name, page, afterMs, reason) => {
  const client = openTestClient();
  client.runtime.createMainWindow();
  Object.assign(client.mainWindow().page, page);
  // Stops one millisecond before the deadline and then steps onto it, so the test fails if the
  // overlay goes too early or too late.
  await vi.advanceTimersByTimeAsync(afterMs - 1);
  expect([client.overlay().isShown, reasons()]).toEqual([true, []]);
  await vi.advanceTimersByTimeAsync(1);
  expect(client.overlay().isShown).toBe(false);
  expect(reasons()).toEqual(reason ? ["replaced-after-failure", reason] : []);
});

test("a company's sign-in page stays in sight for as long as it takes", async () => {
  const client = openTestClient({ shouldAllowMainWindowNavigation: () => true });
  const window = await client.openPresentedWindow();
  window.page.root = null;
  client.service.answer = () => "hang";
  window.page.follow("http://localhost:4000/signin");
  expect(client.overlay().isShown).toBe(true);

  // Stands for a redirect: the navigation began at the web application's address and arrives
  // elsewhere, which uncovers the window.
  window.page.emit("did-navigate", {}, "https://login.example/slow");
  expect(client.overlay().isShown).toBe(false);

  window.page.follow("http://localhost:4000/signin");
  client.service.answer = () => "document";
  window.page.follow("https://login.example/authorize");
  expect(client.overlay().isShown).toBe(false);
  // Four times the 30 seconds that an unanswered site gets: arriving there has stopped that timer.
  await vi.advanceTimersByTimeAsync(120_000);
  expect(window.page.getURL()).toBe("https://login.example/authorize");
});

// Three ways to get stranded: a direct failure, a failure after a redirect from the web
// application, and no answer at all, which only the 30-second timer notices.
test.each<[string, PageAnswer]>([
  ["https://login.example/", { errorCode: -105 }],
  ["http://localhost:4000/auth/sso", { errorCode: -105 }],
  ["https://login.example/", "hang"],
])("when %s leads to a sign-in page that can't be reached, the overlay offers a way back: %o", async (url, answer) => {
  const client = openTestClient({ shouldAllowMainWindowNavigation: () => true });
  const window = await client.openPresentedWindow();
  window.focus();
  client.service.answer = (asked) => (asked.endsWith("/sso") ? { redirectTo: "https://login.example/" } : answer);
  window.page.follow(url);
  await vi.advanceTimersByTimeAsync(30_000);
  const { view } = client.overlay();
  expect(client.overlay()).toMatchObject({ isShown: true, phase: "other-site-unreachable" });
  expect(view.webContents.isFocused()).toBe(true);
  const revival = vi.spyOn(view.webContents, "loadURL");
  // The button on this page can be the only way back, so a crashed overlay must load again, one
  // second later.
  view.webContents.emit("render-process-gone", {}, { reason: "oom", exitCode: 1 });
  await vi.advanceTimersByTimeAsync(1_000);
  expect(revival).toHaveBeenCalled();

  client.service.answer = () => "document";
  const retry = (page: FakePage) => client.runtime.retryMainWindowLoadFromNavigationOverlay(page.platform);
  // No navigation is tracked any more; being stranded is enough for the retry, but it must still
  // come from the overlay's page.
  expect([retry(window.page), retry(view.webContents)]).toEqual([false, true]);
  await settle();
  client.runtime.reportMainWindowRendererPresentationReady(START_URL);
  expect([window.page.getURL(), client.overlay().isShown]).toEqual([START_URL, false]);
});

test("the overlay covers the web application at all of its addresses, not only its start URL", async () => {
  const client = openTestClient({ isAllowedAppUrl: () => true, shouldAllowMainWindowNavigation: () => true });
  const window = await client.openPresentedWindow();
  window.page.follow("http://127.0.0.1:4000/desktop");
  expect(client.overlay().isShown).toBe(true);
});

test("a ready report counts after a redirect, and after the web application has changed its own address", async () => {
  const client = openTestClient();
  const [home, box] = [`${START_URL}/home`, `${START_URL}/box`];
  client.service.answer = (url) => (url === START_URL ? { redirectTo: home } : "document");
  client.runtime.createMainWindow();
  const { page } = client.mainWindow();
  // Changes the address before the document is complete. The expected address moves from the start
  // URL to `home` on arrival and to `box` here; if it stayed behind, the report for `box` would be
  // refused.
  page.on("dom-ready", () => page.getURL() === home && page.route(box));
  await settle();
  expect([client.runtime.reportMainWindowRendererPresentationReady(box), client.overlay().isShown]).toEqual([
    true,
    false,
  ]);
  expect(reasons()).toEqual([]);
});

test.each([
  ["is still starting", false, "renderer static bootstrap did not start"],
  ["has shown itself", true, "renderer DOM is empty"],
])("a page that %s keeps its health checks when a link opens in the browser", async (_name, isPresented, reason) => {
  const client = openTestClient();
  client.runtime.createMainWindow();
  await settle();
  if (isPresented) client.runtime.reportMainWindowRendererPresentationReady(START_URL);
  const { page } = client.mainWindow();
  page.follow("https://docs.example/");
  // Empties the page only after the refused link, so the recovery proves that checking went on.
  // The 35 seconds below go past the 30-second grace.
  page.root = { attributes: { "data-desktop-bootstrap-contract": "1" } };
  await vi.advanceTimersByTimeAsync(35_000);
  const recovery = vi
    .mocked(console.warn)
    .mock.calls.find(([, event]) => event === "renderer health recovery triggered");
  expect([client.opened, recovery?.[2].reason]).toEqual([["https://docs.example/"], reason]);
});

test("a second navigation during a probe of the service doesn't end the probing", async () => {
  const client = openTestClient({
    // This request never reports anything, so a probe ends only by its own time limit.
    mainWindowProbeRequest: () => ({ on: () => {}, end: () => {}, abort: () => {} }) as never,
  });
  client.runtime.createMainWindow();
  await settle();
  client.service.answer = () => "hang";
  void client.runtime.loadMainWindowStartUrl();
  // The first probe starts at five seconds, so it is still open when the second navigation comes.
  await vi.advanceTimersByTimeAsync(5_500);
  client.mainWindow().page.follow(`${START_URL}/boxes`);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(client.overlay().phase).toBe("reloading-slow");
  await vi.advanceTimersByTimeAsync(70_000);
  expect(client.overlay()).toMatchObject({ isShown: true, phase: "reloading-unreachable" });
});

test("the overlay stays when a navigation replaces another; if that is stopped, the old page is checked", async () => {
  const client = openTestClient();
  const window = await client.openPresentedWindow();
  window.page.isResponsive = false;
  window.page.follow("http://localhost:4000/desktop/one");
  await vi.advanceTimersByTimeAsync(2_000);
  client.service.answer = () => "hang";
  window.page.follow("http://localhost:4000/desktop/two");
  // The wait goes on: the service is first probed five seconds after the first navigation, not after the second.
  await vi.advanceTimersByTimeAsync(3_000);
  expect(client.overlay().phase).toBe("reloading-slow");
  // Without the second navigation, the first document would have been given up by now.
  await vi.advanceTimersByTimeAsync(26_000);
  // This is 31 seconds after the first navigation but 29 after the second: the 30-second limit of
  // the first document no longer applies.
  expect([client.overlay().isShown, reasons()]).toEqual([true, []]);

  window.page.stop();
  // Stopping brings the first document back under watch with a full 30 seconds, and its hanging
  // probe then leads to recovery.
  await vi.advanceTimersByTimeAsync(29_999);
  expect([client.overlay().isShown, reasons()]).toEqual([true, ["stopped-without-completion"]]);
  await vi.advanceTimersByTimeAsync(1);
  expect(phaseOf(window.page.getURL())).toBe("recovering");
});

test("a reload that fails goes to recovery once, however often the failure is reported", async () => {
  const client = openTestClient();
  const window = await client.openPresentedWindow();
  client.service.isUp = false;
  client.runtime.reloadWindow(null);
  await settle();
  expect(phaseOf(window.page.getURL())).toBe("recovering");
  // A failure can arrive as two events, yet the recovery's reason appears once, because the first
  // event marks the navigation as failed.
  expect(reasons()).toEqual(["replaced-after-failure", "main frame reload failed (-102)"]);
});

test("the overlay covers a hidden window once it is shown, and follows the theme", async () => {
  const client = openTestClient();
  client.settings.effectiveThemeMode = "dark";
  client.service.answer = () => "hang";
  const window = client.runtime.createMainWindow();
  // The navigation is tracked while the window is hidden, but the overlay refuses to show until
  // the window does.
  window.hide();
  await settle();
  expect(client.overlay()).toMatchObject({ isShown: false, view: { backgroundColor: "#09090b" } });
  window.show();
  expect(client.overlay().isShown).toBe(true);

  client.settings.effectiveThemeMode = "light";
  client.runtime.broadcastDesktopSettingsState();
  await settle();
  expect(client.mainWindow().backgroundColor).toBe("#ffffff");
  const { view } = client.overlay();
  expect([view.backgroundColor, new URL(view.webContents.getURL()).searchParams.get("themeMode")]).toEqual([
    "#ffffff",
    "light",
  ]);
});

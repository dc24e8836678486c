import { EventEmitter } from "node:events";
import { beforeEach, expect, test, vi } from "vitest";
import type { FakeWindow } from "./testing/fake-windows.ts";
import { openTestClient, phaseOf, START_URL, settle } from "./testing/open-test-client.ts";
import { useFakeTime } from "./testing/use-fake-time.ts";

useFakeTime();
beforeEach(() => {
  vi.spyOn(Math, "random").mockReturnValue(0);
});

const NAVIGATE = "desktop-shell:navigate";
const phase = (window: FakeWindow) => phaseOf(window.page.getURL());
const channels = (window: FakeWindow) => window.page.sent.map(([channel]) => channel);

test("a service that is down is retried, ever more slowly, and waiting events reach the page in order", async () => {
  const client = openTestClient();
  client.service.isUp = false;
  for (const path of ["/first", "/second", "/third"]) client.runtime.requestMainWindowEvent(NAVIGATE, { path });
  const window = client.mainWindow();
  expect(client.windows).toHaveLength(1);

  // First the service refuses connections, then it resets them while the document loads.
  client.service.answer = () => ({ errorCode: -101 });
  for (const delayMs of [500, 1_000, 2_000, 4_000]) {
    await settle();
    expect(phase(window)).toBe("retrying");
    expect(channels(window)).not.toContain(NAVIGATE);
    await vi.advanceTimersByTimeAsync(delayMs - 1);
    expect(window.page.isLoadingMainFrame()).toBe(false);
    client.service.isUp = delayMs >= 2_000;
    await vi.advanceTimersByTimeAsync(1);
  }
  expect(window.page.getURL()).toContain("Still+opening+desktop+app");

  client.service.answer = () => "document";
  await vi.advanceTimersByTimeAsync(8_000);
  expect(window.page.getURL()).toBe(START_URL);
  expect(window.page.sent.filter(([channel]) => channel === NAVIGATE)).toEqual([
    [NAVIGATE, { path: "/first" }],
    [NAVIGATE, { path: "/second" }],
    [NAVIGATE, { path: "/third" }],
  ]);

  // The page has presented itself by now, so failures are counted from zero again.
  await vi.advanceTimersByTimeAsync(1_000);
  window.page.emit("render-process-gone", {}, { reason: "crashed", exitCode: 5 });
  await settle();
  expect(phase(window)).toBe("recovering");
  await vi.advanceTimersByTimeAsync(500);
  expect(window.page.getURL()).toBe(START_URL);
});

test("a link that comes while the service is awaited opens its page, and nothing older loads over it", async () => {
  let link: string | null = null;
  const client = openTestClient({
    resolveStartUrl: () => link ?? START_URL,
    onMainWindowUrlChange() {
      link = null;
    },
  });
  client.service.isUp = false;
  client.runtime.createMainWindow();
  await settle();
  const older = Promise.withResolvers<void>();
  vi.spyOn(client.mainWindow(), "loadURL").mockReturnValueOnce(older.promise);
  void client.runtime.loadMainWindowStartUrl();

  client.service.isUp = true;
  link = `${START_URL}?box=a`;
  void client.runtime.loadMainWindowStartUrl();
  await settle();
  older.reject(new Error("ERR_CONNECTION_REFUSED (-102)"));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(client.mainWindow().page.getURL()).toBe(`${START_URL}?box=a`);
});

test("a presented page gets the state that it missed and, after a reload, one report on that reload", async () => {
  const client = openTestClient();
  const window = await client.openPresentedWindow();
  expect(channels(window).slice(-2)).toEqual(["desktop-terminal-settings:changed", "desktop-updater:changed"]);
  expect(client.runtime.consumeMainWindowReloadDiagnostic()).toBeNull();

  client.runtime.reloadWindow(window.platform, { source: "test" });
  // This event waits for the new document.
  client.runtime.requestMainWindowEvent(NAVIGATE, { path: "/first" });
  expect(channels(window)).not.toContain(NAVIGATE);
  await settle();
  expect(channels(window)).toContain(NAVIGATE);
  expect(client.runtime.reportMainWindowRendererPresentationReady("http://localhost:4000/desktop?other")).toBe(false);
  expect(client.runtime.reportMainWindowRendererPresentationReady(START_URL)).toBe(true);
  expect(channels(window).slice(-3)).toEqual([
    "desktop-terminal-settings:changed",
    "desktop-updater:changed",
    "desktop-shell:main-window-reload-completed",
  ]);
  expect(client.runtime.consumeMainWindowReloadDiagnostic()).toMatchObject({
    reachability: "not_checked",
    probeCount: 0,
  });
  expect(client.runtime.consumeMainWindowReloadDiagnostic()).toBeNull();
});

test.each<[string, (window: FakeWindow) => unknown, string[]]>([
  [
    "has lost its content",
    (window) => Object.assign(window.page, { root: { textContent: "text" } }),
    ["renderer DOM is empty"],
  ],
  ["hangs", (window) => Object.assign(window.page, { isResponsive: false }), ["renderer health check timed out"]],
  [
    "hangs while it is hidden",
    (window) => {
      Object.assign(window.page, { isResponsive: false });
      window.minimize();
    },
    [],
  ],
  [
    "is hidden while the answer is awaited",
    (window) => {
      Object.assign(window.page, { isResponsive: false });
      setTimeout(() => window.minimize(), 14_000);
    },
    [],
  ],
  [
    "hangs until the user reloads it",
    ({ page }) => {
      page.isResponsive = false;
      setTimeout(() => {
        page.isResponsive = true;
        page.reload();
      }, 10_000);
    },
    [],
  ],
  ["works", () => {}, []],
])("the health check knows whether to recover a page that %s", async (_name, disturb, expectedRecoveries) => {
  const client = openTestClient();
  const window = await client.openPresentedWindow();
  window.page.root = null;
  await vi.advanceTimersByTimeAsync(29_999);
  expect(window.page.getURL()).toBe(START_URL);

  window.page.root = { childElementCount: 1 };
  disturb(window);
  await vi.advanceTimersByTimeAsync(15_001);
  const recoveries = vi
    .mocked(console.warn)
    .mock.calls.filter(([, event]) => event === "renderer health recovery triggered");
  expect(recoveries.map(([, , fields]) => fields.reason)).toEqual(expectedRecoveries);
});

test("a crash and a retry that is already armed lead to one recovery and one more load", async () => {
  const client = openTestClient();
  const window = await client.openPresentedWindow();
  client.service.isUp = false;
  void client.runtime.beginMainWindowLoad();
  await settle();
  expect(phase(window)).toBe("retrying");
  window.page.emit("render-process-gone", {}, { reason: "oom", exitCode: 1 });
  window.page.emit("render-process-gone", {}, { reason: "oom", exitCode: 1 });
  client.service.isUp = true;
  const loads = vi.spyOn(window, "loadURL");
  await vi.advanceTimersByTimeAsync(999);
  expect(phase(window)).toBe("recovering");
  await vi.advanceTimersByTimeAsync(10_000);
  expect(loads.mock.calls).toEqual([[START_URL]]);
});

test("a probe that is answered after the page was presented loads nothing over it", async () => {
  const probes: EventEmitter[] = [];
  const client = openTestClient({
    mainWindowProbeRequest: () => {
      const probe = Object.assign(new EventEmitter(), { abort: () => {}, end: () => {} });
      probes.push(probe);
      return probe as never;
    },
  });
  client.runtime.createMainWindow();
  await settle();
  void client.runtime.loadMainWindowStartUrl();
  await settle();
  client.runtime.reportMainWindowRendererPresentationReady(START_URL);
  const loads = vi.spyOn(client.mainWindow(), "loadURL");
  probes[0]?.emit("redirect", 302, "GET", "http://localhost:4000/elsewhere");
  await settle();
  expect([probes.length, loads.mock.calls]).toEqual([1, []]);
});

test("a start url that redirects home is a failed load, not an endless loop", async () => {
  const client = openTestClient();
  let requests = 0;
  client.service.answer = () => {
    requests += 1;
    return { redirectTo: "http://localhost:4000/" };
  };
  client.runtime.createMainWindow();
  await settle();
  expect([phase(client.mainWindow()), requests]).toEqual(["retrying", 1]);
  await vi.advanceTimersByTimeAsync(500);
  expect(requests).toBe(2);
});

test.each<[string, (client: ReturnType<typeof openTestClient>) => Promise<unknown>]>([
  [
    "a script goes back to it",
    async (client) => {
      const { page } = await client.openPresentedWindow();
      vi.spyOn(page.navigationHistory, "clear").mockReturnValueOnce(undefined);
      page.emit("render-process-gone", {}, { reason: "crashed", exitCode: 5 });
      await vi.advanceTimersByTimeAsync(500);
      expect(page.goBack()).toBe(true);
    },
  ],
  [
    "the start url has nothing to show",
    async (client) => {
      client.service.answer = () => "download";
      client.runtime.createMainWindow();
    },
  ],
])("the boot page loads the web application by itself when %s", async (_name, strand) => {
  const client = openTestClient();
  await strand(client);
  await settle();
  expect(phase(client.mainWindow())).not.toBeNull();
  client.service.answer = () => "document";
  await vi.advanceTimersByTimeAsync(3_000);
  expect(client.mainWindow().page.getURL()).toBe(START_URL);
});

test("a boot page that never loads doesn't hold up the web application", async () => {
  const client = openTestClient();
  const window = await client.openPresentedWindow();
  vi.spyOn(window, "loadURL").mockReturnValueOnce(new Promise(() => {}));
  void client.runtime.beginMainWindowLoad();
  const loaded = vi.fn();
  window.page.once("did-finish-load", loaded);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(loaded).toHaveBeenCalledOnce();
});

test("a reload starts over while there is no finished page to reload", async () => {
  const client = openTestClient();
  client.runtime.createMainWindow();
  const window = client.mainWindow();
  client.service.answer = () => "hang";
  await settle();
  client.service.answer = () => "document";
  client.runtime.reloadWindow(null);
  await settle();
  expect([window.page.getURL(), window.page.reloads]).toEqual([START_URL, 0]);

  client.runtime.reloadWindow(null);
  expect(window.page.reloads).toBe(1);
});

test("a probe without an answer gives up in time, and a closed window leaves nothing running", async () => {
  const client = openTestClient({
    mainWindowProbeRequest: () => ({ on: () => {}, end: () => {}, abort: () => {} }) as never,
  });
  client.runtime.requestMainWindowEvent(NAVIGATE, { path: "/first" });
  const window = client.mainWindow();
  await vi.advanceTimersByTimeAsync(1_499);
  expect(phase(window)).toBe("connecting");
  await vi.advanceTimersByTimeAsync(1);
  expect(phase(window)).toBe("retrying");

  window.destroy();
  expect(client.runtime.getMainWindow()).toBeNull();
  expect(vi.getTimerCount()).toBe(0);
});

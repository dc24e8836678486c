import { expect, test, vi } from "vitest";
import { openTestClient, settle } from "./testing/open-test-client.ts";
import { useFakeTime } from "./testing/use-fake-time.ts";

useFakeTime();

const FLUSH = "desktop-shell:flush-before-close-request";

test("a window closes once its page has saved its work, and the quit then goes on", async () => {
  const quitAgain = vi.fn();
  const client = openTestClient({
    isQuitting: () => true,
    onMainWindowDestroyedWhileQuitting: quitAgain,
    platform: "darwin",
  });
  const window = await client.openPresentedWindow();
  window.close();
  window.close();
  const requests = window.page.sent.filter(([channel]) => channel === FLUSH);
  expect(requests).toEqual([[FLUSH, { requestId: "1" }]]);

  const complete = client.runtime.completeMainWindowBeforeCloseFlush;
  const sender = window.page.platform;
  const stranger = client.overlay().view.webContents.platform;
  expect([
    complete({ ok: true, requestId: "1", sender: stranger }),
    complete({ ok: true, requestId: "2", sender }),
    complete({ ok: true, requestId: 1, sender }),
  ]).toEqual([false, false, false]);
  expect(complete({ ok: true, requestId: "1", sender })).toBe(true);
  expect(complete({ ok: true, requestId: "1", sender })).toBe(false);
  await vi.advanceTimersByTimeAsync(0);
  expect([window.isDestroyed(), quitAgain.mock.calls.length, client.runtime.getMainWindow()]).toEqual([true, 1, null]);
});

test("a page that never answers delays its window's closing by three seconds", async () => {
  const quitAgain = vi.fn();
  const client = openTestClient({ onMainWindowDestroyedWhileQuitting: quitAgain });
  const window = await client.openPresentedWindow();
  window.close();
  await vi.advanceTimersByTimeAsync(2_999);
  expect(window.isDestroyed()).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect([window.isDestroyed(), quitAgain.mock.calls.length]).toEqual([true, 0]);
});

test("showing a window while its page saves cancels its closing, unless the client quits", async () => {
  let isQuitting = false;
  const client = openTestClient({ isQuitting: () => isQuitting });
  const window = await client.openPresentedWindow();
  const countRequests = () => window.page.sent.filter(([channel]) => channel === FLUSH).length;
  for (isQuitting of [false, true]) {
    window.close();
    const requests = countRequests();
    client.runtime.showMainWindow();
    await vi.advanceTimersByTimeAsync(3_000);
    expect(window.isDestroyed()).toBe(isQuitting);
    window.page.emit("dom-ready");
    expect(countRequests()).toBe(requests);
  }
});

test("settings that never reach the disk don't keep the window open for ever", async () => {
  const client = openTestClient({ whenSettingsSaved: () => new Promise(() => {}) });
  const window = await client.openPresentedWindow();
  window.close();
  await vi.advanceTimersByTimeAsync(6_000);
  expect(window.isDestroyed()).toBe(true);
});

test.each<[string, number, (client: ReturnType<typeof openTestClient>) => Promise<unknown>]>([
  ["has no document yet", 0, async ({ runtime }) => runtime.createMainWindow().close()],
  [
    "waits for the service",
    0,
    async (client) => {
      client.service.isUp = false;
      client.runtime.createMainWindow();
      await settle();
      client.mainWindow().close();
    },
  ],
  [
    "shows another site",
    0,
    async (client) => {
      const window = await client.openPresentedWindow();
      window.page.follow("https://login.example/");
      await settle();
      window.close();
    },
  ],
  [
    "loses its process",
    0,
    async (client) => {
      const window = await client.openPresentedWindow();
      window.close();
      window.page.emit("render-process-gone", {}, { reason: "crashed", exitCode: 5 });
    },
  ],
  [
    "gets a new document",
    0,
    async (client) => {
      const window = await client.openPresentedWindow();
      window.close();
      window.page.reload();
    },
  ],
  [
    "waits for a new document",
    500,
    async (client) => {
      const window = await client.openPresentedWindow();
      client.service.answer = () => "hang";
      window.page.reload();
      window.close();
    },
  ],
])("a page that %s delays its window's closing by %d ms", async (_name, durationMs, close) => {
  const client = openTestClient({ shouldAllowMainWindowNavigation: () => true });
  await close(client);
  await vi.advanceTimersByTimeAsync(Math.max(0, durationMs - 1));
  expect(client.windows[0]?.isDestroyed()).toBe(durationMs === 0);
  await vi.advanceTimersByTimeAsync(1);
  expect(client.windows[0]?.isDestroyed()).toBe(true);
});

test("on macOS closing hides the window, and a click on the dock brings it back", async () => {
  const client = openTestClient({ platform: "darwin" });
  const window = await client.openPresentedWindow();
  window.close();
  expect([window.isVisible(), window.page.sent.some(([channel]) => channel === FLUSH)]).toEqual([false, false]);
  expect(client.runtime.shouldRevealMainWindowOnActivate()).toBe(true);
  client.runtime.showMainWindow();
  expect([window.isVisible(), window.isFocused(), client.windows.length]).toEqual([true, true, 1]);
});

test("on macOS a window leaves full screen before it is hidden, however often it is closed meanwhile", async () => {
  const client = openTestClient({ platform: "darwin" });
  const window = await client.openPresentedWindow();
  window.setFullScreen(true);
  window.setFullScreen = () => Object.assign(window, { isFullScreenWindow: false });
  window.close();
  window.close();
  expect(window.isVisible()).toBe(true);
  window.emit("leave-full-screen");
  expect(window.isVisible()).toBe(false);
  client.runtime.showMainWindow();
  window.close();
  expect(window.isVisible()).toBe(false);
});

test("on macOS showing a window while it leaves full screen cancels its closing, and a later close works", async () => {
  const client = openTestClient({ platform: "darwin" });
  const window = await client.openPresentedWindow();
  window.setFullScreen(true);
  window.setFullScreen = () => Object.assign(window, { isFullScreenWindow: false });
  window.close();
  expect(client.runtime.shouldRevealMainWindowOnActivate()).toBe(true);
  client.runtime.showMainWindow();
  window.emit("leave-full-screen");
  expect(window.isVisible()).toBe(true);
  window.close();
  expect(window.isVisible()).toBe(false);
});

test("a terminal bell calls the user back from another program, once", async () => {
  const bounce = vi.fn(() => 7);
  const cancelBounce = vi.fn();
  const dock = { bounce, cancelBounce } as never;
  for (const platform of ["darwin", "linux"] as const) {
    const client = openTestClient({ app: { isPackaged: true, dock }, platform });
    const window = await client.openPresentedWindow();
    const { requestDesktopTerminalBellAttention: ring, requestPendingDesktopAttentionActivation: activate } =
      client.runtime;
    window.focus();
    ring();
    expect([activate(), window.isFlashing]).toEqual([false, false]);

    window.blur();
    ring();
    ring();
    expect(window.calls.filter((call) => call === "flashFrame true")).toHaveLength(platform === "linux" ? 1 : 0);
    expect(activate()).toBe(platform === "darwin");
    expect(window.page.sent.some(([channel]) => channel === "desktop-shell:attention-activated")).toBe(
      platform === "darwin",
    );
    window.focus();
    expect(window.isFlashing).toBe(false);
  }
  expect([bounce.mock.calls, cancelBounce.mock.calls]).toEqual([[["informational"]], [[7]]]);
});

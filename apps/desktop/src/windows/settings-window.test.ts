/*
 * Follows the settings window through one long scenario on a fake platform: reuse, reload, closing
 * by keyboard, parenting and a crash. The steps build on each other, so their order matters.
 */
import { expect, test } from "vitest";
import { cancellable } from "./testing/fake-page.ts";
import { openTestClient, settle } from "./testing/open-test-client.ts";
import { useFakeTime } from "./testing/use-fake-time.ts";

useFakeTime();

test("there is one settings window, and its page always starts from the current state", async () => {
  const client = openTestClient();
  const { runtime } = client;
  const window = runtime.ensureSettingsWindow();
  const [fake] = client.windows;
  fake?.minimize();
  expect(runtime.ensureSettingsWindow()).toBe(window);
  expect([fake?.isMinimized(), fake?.isVisible(), fake?.isFocused()]).toEqual([false, true, true]);
  // No main window is open yet, hence no parent; the check further down covers the other case.
  expect(fake?.options.parent).toBeUndefined();
  await settle();
  runtime.reloadWindow(window, { ignoreCache: false });
  await settle();
  runtime.broadcastDesktopSettingsState();
  const event = ["desktop-settings:changed", client.settings];
  // The three equal events come from the first load, the reload and the broadcast, in that order.
  expect([fake?.page.reloads, fake?.page.sent]).toEqual([1, [event, event, event]]);
  expect(client.windows).toHaveLength(1);

  // A plain "w" is ordinary typing and must neither be swallowed nor close the window.
  const other = cancellable({});
  fake?.page.emit("before-input-event", other, { type: "keyDown", key: "w", meta: false });
  expect([other.defaultPrevented, fake?.isDestroyed()]).toEqual([false, false]);
  fake?.page.emit("before-input-event", cancellable({}), { type: "keyDown", key: "w", meta: true });
  expect(fake?.isDestroyed()).toBe(true);
  const mainWindow = await client.openPresentedWindow();
  runtime.ensureSettingsWindow();
  expect(client.windows.at(-1)?.options.parent).toBe(mainWindow);

  // A crashed page takes its window with it, so the next ensure has to build a new one instead of
  // revealing a dead one.
  client.windows.at(-1)?.page.emit("render-process-gone", {}, { reason: "crashed", exitCode: 5 });
  expect(client.windows.at(-1)?.isDestroyed()).toBe(true);
  const next = runtime.ensureSettingsWindow();
  expect(next.isDestroyed()).toBe(false);
});

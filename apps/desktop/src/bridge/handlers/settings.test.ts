/*
 * Tests that settings are announced only after they were saved, and that changes waiting together
 * don't undo each other. The fake save puts each write in a queue and applies it when the test
 * runs it, so the moment between asking and saving can be inspected.
 */
import { expect, test, vi } from "vitest";
import { openBridge } from "../testing/open-bridge.ts";

/** Settings whose writes finish only when the test runs them, as on a slow disk. */
function openSettings() {
  let document: Record<string, unknown> = { app: { appearance: { themeMode: "system" }, browser: {} }, terminal: {} };
  const queue: (() => void)[] = [];
  const broadcastDesktopSettingsState = vi.fn();
  const saveDesktopSettings = (request: unknown) => {
    const { promise, resolve } = Promise.withResolvers<never>();
    queue.push(() => {
      // A function gets the document as it is when the write runs, not as it was when the save was
      // requested.
      document = typeof request === "function" ? request(document) : request;
      resolve(document as never);
    });
    return promise;
  };
  const resetDesktopSettings = async () => {
    throw new Error("Unknown desktop settings section: x");
  };
  const settings = { broadcastDesktopSettingsState, resetDesktopSettings, saveDesktopSettings };
  const { desktopTerminalSettings } = openBridge({ components: { settings } }).load();
  return { broadcastDesktopSettingsState, desktopTerminalSettings, queue, read: () => document };
}

test("a new theme keeps other changes made meanwhile, and is announced once it is saved", async () => {
  const { broadcastDesktopSettingsState, desktopTerminalSettings, queue, read } = openSettings();
  const patch = { section: "appBrowser", values: { passkeyForwarding: true } } as const;
  // Both changes are requested before either is written. Had the theme been merged into the
  // settings of that moment, its write would drop passkeyForwarding.
  const saved = [desktopTerminalSettings.editor.update(patch), desktopTerminalSettings.setAppThemeMode("light")];
  // The calls reach the queue asynchronously, so the test waits until both are there.
  await vi.waitFor(() => expect(queue).toHaveLength(2));
  expect(broadcastDesktopSettingsState).not.toHaveBeenCalled();

  for (const write of queue) write();
  expect(await saved[1]).toEqual(read());
  expect(read()).toMatchObject({ app: { appearance: { themeMode: "light" }, browser: { passkeyForwarding: true } } });
  expect(broadcastDesktopSettingsState).toHaveBeenCalledTimes(2);
});

test("a change that failed isn't announced", async () => {
  const { broadcastDesktopSettingsState, desktopTerminalSettings, queue } = openSettings();
  await expect(desktopTerminalSettings.setAppThemeMode("LIGHT" as never)).rejects.toThrow(
    "Invalid desktop app theme mode.",
  );
  await expect(desktopTerminalSettings.editor.resetSection("x")).rejects.toThrow("Unknown desktop settings section: x");
  // The wrong theme mode is refused before a save is requested, and the failing reset never queues
  // one.
  expect(queue).toHaveLength(0);
  expect(broadcastDesktopSettingsState).not.toHaveBeenCalled();
});

/*
 * Checks when an update may end the client. Each row sets whether an update is ready and whether
 * local setup work is running, then expects the answer, the quit request and the number of times
 * the updater was asked.
 */
import { expect, test, vi } from "vitest";
import { openBridge } from "../testing/open-bridge.ts";

test.each([
  ["a ready update", { isReady: true, isPreparing: false }, true],
  ["no update", { isReady: false, isPreparing: false }, false],
  ["a ready update during local setup work", { isReady: true, isPreparing: true }, false],
])("quits only for a ready update without local setup work: %s", async (_case, { isReady, isPreparing }, quits) => {
  vi.spyOn(console, "info").mockImplementation(() => {});
  const requestAppQuit = vi.fn();
  const requestQuitAndInstall = vi.fn(() => isReady);
  const { desktopUpdater } = openBridge({
    components: {
      lifecycle: { requestAppQuit },
      localPrep: { hasActiveLocalWork: () => isPreparing },
      updater: { requestQuitAndInstall },
    },
  }).load();

  expect(await desktopUpdater.quitAndInstallUpdate()).toBe(quits);
  expect(requestAppQuit.mock.calls).toEqual(quits ? [[{ allowRelaunch: true, source: "desktop-updater-ipc" }]] : []);
  // Local work is checked first, so while it runs the updater isn't even asked.
  expect(requestQuitAndInstall).toHaveBeenCalledTimes(isPreparing ? 0 : 1);
});

/*
 * Checks the three ways a restart can go: through the updater, through the AppImage's file, or
 * through the platform's relaunch. The quit state and its log are real, but `requestAppQuit` is a
 * stub, so a test can see whether a quit was asked for without one taking place.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { UNAVAILABLE_UPDATER_STATE } from "../updates/desktop-updater.ts";
import { createQuitLog } from "./quit-log.ts";
import { createQuitState } from "./quit-state.ts";
import { createAppRestart } from "./request-app-restart.ts";

beforeEach(() => {
  vi.spyOn(console, "info").mockReturnValue();
  vi.spyOn(console, "error").mockReturnValue();
});
afterEach(() => vi.restoreAllMocks());

function createRestart({ appImagePath = null as string | null, updateReady = false } = {}) {
  const app = { relaunch: vi.fn() };
  const state = createQuitState();
  // The restart and the log share this one state, as they do in a real quit sequence.
  const quit = { log: createQuitLog({ now: () => 0, state }), requestAppQuit: vi.fn(), state };
  const relaunchAppImageAfterExit = vi.fn();
  const updater = {
    getState: () => ({ ...UNAVAILABLE_UPDATER_STATE, phase: updateReady ? ("ready" as const) : ("idle" as const) }),
    // Accepts the install exactly when the phase is "ready", so the case of a ready update that
    // the updater then declines doesn't occur here.
    requestQuitAndInstall: () => updateReady,
  };
  // The first entry is the program itself; only what follows it may reach the new process.
  const argv = ["/opt/orvane", "--start-url=x"];
  const restart = createAppRestart({ app, appImagePath, argv, quit, relaunchAppImageAfterExit, updater });
  return { app, quit, relaunchAppImageAfterExit, restart };
}

test("when an update is ready, the restart is left to the updater", () => {
  const { app, quit, restart } = createRestart({ updateReady: true });
  expect(restart({ source: "desktop-shell" })).toBe(true);
  expect(app.relaunch).not.toHaveBeenCalled();
  // `allowRelaunch` is what makes the quit count as an update install.
  expect(quit.requestAppQuit).toHaveBeenCalledWith({ allowRelaunch: true, source: "desktop-shell" });
});

test("an AppImage is started again by its file, with the same arguments", () => {
  const appImagePath = "/home/u/Orvane.AppImage";
  const { app, relaunchAppImageAfterExit, restart } = createRestart({ appImagePath });
  expect(restart()).toBe(true);
  expect(relaunchAppImageAfterExit).toHaveBeenCalledWith({ appImagePath, args: ["--start-url=x"] });
  expect(app.relaunch).not.toHaveBeenCalled();
});

test("if a restart can't be arranged, the client keeps running, and the next request tries again", () => {
  const { app, quit, restart } = createRestart();
  // Fails only once: the first restart is refused, and the second finds a relaunch that works.
  app.relaunch.mockImplementationOnce(() => {
    throw new Error("no");
  });
  expect(restart()).toBe(false);
  expect(quit.requestAppQuit).not.toHaveBeenCalled();
  expect(restart()).toBe(true);
  // This third call finds the restart already requested. It answers true but asks for no further
  // quit, hence the single call below.
  expect(restart()).toBe(true);
  expect(quit.requestAppQuit).toHaveBeenCalledTimes(1);
});

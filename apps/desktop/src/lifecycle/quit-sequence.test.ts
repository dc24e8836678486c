/*
 * Drives a real quit sequence with a stubbed platform app and fake timers. The stubbed `quit`
 * raises no events, so the tests call the before-quit and will-quit handlers themselves, in the
 * order they want to check.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createQuitSequence } from "./quit-sequence.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "info").mockReturnValue();
  vi.spyOn(console, "error").mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function createQuit() {
  const done: string[] = [];
  const app = { exit: vi.fn(), quit: vi.fn(), releaseSingleInstanceLock: vi.fn() };
  const quit = createQuitSequence({
    app,
    // Two failing steps stand between two good ones, one failing at once and one through its
    // promise, so that "last" proves that neither stops the rest.
    cleanUpSteps: () => [
      { step: "first", run: () => done.push("first") },
      {
        step: "throws",
        run: () => {
          throw new Error("broken");
        },
      },
      { step: "rejects", run: () => Promise.reject(new Error("broken later")) },
      { step: "last", run: () => done.push("last") },
    ],
  });
  return { app, done, quit };
}

test("the clean-up runs once, however often a quit is requested, and continues after steps that fail", async () => {
  const { done, quit } = createQuit();
  quit.requestAppQuit({ source: "tray-menu" });
  quit.requestAppQuit({ source: "application-menu" });
  quit.handleBeforeQuit();
  quit.handleBeforeQuit();
  await vi.runAllTimersAsync();

  expect(done).toEqual(["first", "last"]);
  expect(quit.log.getQuitLogContext()).toMatchObject({ quitSource: "tray-menu", quitPreparationComplete: true });
  // One error for each failing step. An ordinary quit has no forced exit that could add a third.
  expect(console.error).toHaveBeenCalledTimes(2);
});

test("only an update install releases the single-instance lock early, and ends a quit that hangs", () => {
  const ordinary = createQuit();
  ordinary.quit.requestAppQuit();
  ordinary.quit.handleBeforeQuit();
  // Far beyond the 8 seconds of the forced exit, which an ordinary quit doesn't arm.
  vi.advanceTimersByTime(60_000);
  expect(ordinary.app.exit).not.toHaveBeenCalled();
  expect(ordinary.app.releaseSingleInstanceLock).not.toHaveBeenCalled();

  const install = createQuit();
  install.quit.requestAppQuit({ allowRelaunch: true });
  install.quit.handleBeforeQuit();
  // The second call must neither release the lock again nor start a second timer.
  install.quit.handleBeforeQuit();
  expect(install.app.releaseSingleInstanceLock).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(8_000);
  expect(install.app.exit).toHaveBeenCalledExactlyOnceWith(0);

  const finished = createQuit();
  finished.quit.requestAppQuit({ allowRelaunch: true });
  finished.quit.handleBeforeQuit();
  // The platform got as far as will-quit, so the pending forced exit is cancelled.
  finished.quit.handleWillQuit();
  vi.advanceTimersByTime(8_000);
  expect(finished.app.exit).not.toHaveBeenCalled();
});

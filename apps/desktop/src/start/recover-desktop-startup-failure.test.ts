/*
 * Plays a sequence of updater phases to the start-up recovery and checks how it ends: with an
 * installed update, an error box or an error left to the caller. One helper builds the fake
 * updater, app and dialog around a shared state, sends the phases and lets the fake clock run past
 * the time limit. The tests then look at the result, the box's text and the updater's calls.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  type DesktopUpdaterListener,
  type DesktopUpdaterState,
  UNAVAILABLE_UPDATER_STATE,
} from "../updates/desktop-updater.ts";
import { recoverDesktopStartupFailure } from "./recover-desktop-startup-failure.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "error").mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

type Phase = Partial<DesktopUpdaterState>;

async function recover(states: Phase[], { isPackaged = true } = {}) {
  const listeners = new Set<DesktopUpdaterListener>();
  let state: DesktopUpdaterState = { ...UNAVAILABLE_UPDATER_STATE, phase: "idle" };
  const updater = {
    checkNow: () => true,
    getState: () => state,
    handleSystemResume: vi.fn(),
    handleSystemSuspend: vi.fn(),
    isAvailable: () => true,
    prepareForQuit: vi.fn(),
    // Reads the state at the time of the call, so the recovery may only install if the last phase
    // sent was "ready".
    requestQuitAndInstall: () => state.phase === "ready",
    start: vi.fn(),
    stop: vi.fn(),
    subscribe(listener: DesktopUpdaterListener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  const onQuit: (() => void)[] = [];
  let isReady = false;
  const app = {
    getVersion: () => "1.2.3",
    isPackaged,
    once: (_event: string, listener: () => void) => onQuit.push(listener),
    quit: () => {
      // Runs the listeners at once. A recovery that quit before it registered its "before-quit"
      // listener would never prepare the updater.
      for (const listener of onQuit) listener();
    },
    whenReady: async () => {
      isReady = true;
    },
  };
  // The check runs as the box opens and makes the recovery reject if it didn't wait for the app to
  // be ready.
  const showErrorBox = vi.fn((_title: string, _content: string) => expect(isReady).toBe(true));
  const recovery = recoverDesktopStartupFailure({
    app: app as never,
    desktopUpdater: updater,
    dialog: { showErrorBox },
    error: new Error("no runtime"),
  });
  // The recovery subscribes before its first await, so its listener is already there without
  // waiting.
  for (const next of states) {
    state = { ...state, ...next };
    for (const listener of listeners) listener(state);
  }
  // Equals the default time limit: with no phases sent, the wait ends as "timeout" exactly here.
  // The async variant also lets pending promises go on.
  await vi.advanceTimersByTimeAsync(60_000);
  return { handled: await recovery, message: showErrorBox.mock.calls[0]?.[1], updater };
}

test("an update that becomes ready is installed instead of an error box", async () => {
  const { handled, message, updater } = await recover([{ phase: "checking" }, { phase: "ready" }]);
  expect(handled).toBe(true);
  expect(message).toBeUndefined();
  expect(updater.prepareForQuit).toHaveBeenCalled();
});

test.each<[string, Phase[], string]>([
  ["no update", [{ phase: "checking" }, { phase: "idle" }], "No newer desktop update was available"],
  ["no answer", [], "Orvane timed out while checking"],
  ["an error", [{ phase: "error", message: "disk full" }], "could not recover automatically: disk full"],
])("shows what happened: %s", async (_name, states, text) => {
  const { message, updater } = await recover(states);
  expect(message).toContain("Version: 1.2.3\nStartup error: no runtime\n\n");
  expect(message).toContain(text);
  expect(updater.stop).toHaveBeenCalled();
});

test("leaves the error to the caller if the client isn't packaged", async () => {
  // The recovery returns before it subscribes, so the "ready" phase reaches no listener.
  expect(await recover([{ phase: "ready" }], { isPackaged: false })).toMatchObject({ handled: false });
});

/*
 * Calls the handlers for sleep, wake, activation and a second start directly, with stubbed windows
 * and links and a clock that the test sets. Results are read from the calls to the window stubs
 * and from the fields of the last log line.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createUnavailableDesktopUpdater } from "../updates/desktop-updater.ts";
import { createSystemEvents } from "./system-events.ts";

beforeEach(() => vi.spyOn(console, "info").mockReturnValue());
afterEach(() => vi.restoreAllMocks());

/**
 * `pending` is a link that still waits to be loaded; `accepted` is what the second start's
 * arguments resolve to, whatever they are. By default there is neither.
 */
function createEvents({ isQuitting = false, pending = null as string | null, accepted = null as string | null } = {}) {
  // An object, so that a test can move the time after the handlers have been created.
  const clock = { now: 1_000 };
  const windows = {
    getMainWindow: () => ({ isDestroyed: () => false, isFocused: () => true, isVisible: () => true }),
    loadMainWindowStartUrl: vi.fn(async () => {}),
    requestPendingDesktopAttentionActivation: vi.fn(),
    sendMainWindowEvent: vi.fn(),
    shouldRevealMainWindowOnActivate: () => true,
    showMainWindow: vi.fn(),
  };
  const launchUrls = {
    applyResolvedDesktopLaunchStartUrl: vi.fn(),
    getPending: () => pending,
    resolveDesktopLaunchStartUrl: () => accepted,
  };
  const events = createSystemEvents({
    // The stub has just the members that these handlers use, hence the cast.
    getReadyWindows: () => windows as never,
    isQuitting: () => isQuitting,
    launchUrls,
    now: () => clock.now,
    updater: createUnavailableDesktopUpdater(),
  });
  return { clock, events, launchUrls, windows };
}

test("a wake is sent to the page, and logged with the length of the sleep, or 0 if the clock went back", () => {
  const { clock, events, windows } = createEvents();
  // The third argument of a log call holds its fields, after the tag and the text.
  const logged = () => vi.mocked(console.info).mock.lastCall?.[2];
  events.handleDesktopSystemSuspend();
  // Earlier than the suspend at 1,000: the difference is -600, which must be logged as 0.
  clock.now = 400;
  events.handleDesktopSystemResume();
  expect(logged()).toMatchObject({ resumeSequence: 1, suspendedAtMs: 1_000, suspendedDurationMs: 0 });
  // A second wake without a suspend in between. The first one used up the stored time, so the
  // length is unknown and null, not 0.
  events.handleDesktopSystemResume();
  expect(logged()).toMatchObject({ resumeSequence: 2, suspendedAtMs: null, suspendedDurationMs: null });
  expect(windows.sendMainWindowEvent).toHaveBeenCalledWith("desktop-shell:system-resumed", { occurredAtMs: 400 });
});

test("activation shows the window, unless the client is quitting", () => {
  const running = createEvents();
  running.events.handleActivate();
  expect(running.windows.showMainWindow).toHaveBeenCalled();
  const quitting = createEvents({ isQuitting: true });
  quitting.events.handleActivate();
  expect(quitting.windows.showMainWindow).not.toHaveBeenCalled();
});

test.each([
  ["a link is followed", { accepted: "http://localhost/desktop" }, { applied: 1, loads: 0, shows: 0 }],
  ["a link still waiting is loaded", { pending: "http://localhost/desktop" }, { applied: 0, loads: 1, shows: 1 }],
  ["without a link, the window is only shown", {}, { applied: 0, loads: 0, shows: 1 }],
])("a second start: %s", (_name, given, { applied, loads, shows }) => {
  const { events, launchUrls, windows } = createEvents(given);
  // The arguments can be empty because the stubbed resolver ignores them.
  events.handleSecondInstance([]);
  expect(launchUrls.applyResolvedDesktopLaunchStartUrl).toHaveBeenCalledTimes(applied);
  expect(windows.loadMainWindowStartUrl).toHaveBeenCalledTimes(loads);
  // A followed link expects 0 here: the handler leaves the window to the link code, which is a
  // stub in this test.
  expect(windows.showMainWindow).toHaveBeenCalledTimes(shows);
});

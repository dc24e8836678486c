/*
 * Runs the activity reports on fake timers, with a plain event emitter as the power monitor, and
 * compares everything that was sent.
 */
import { EventEmitter } from "node:events";
import { afterEach, expect, test, vi } from "vitest";
import { createUserActivityRuntime } from "./user-activity.ts";

afterEach(() => void vi.useRealTimers());

test("tells the page whether the user is active, every 15 seconds and at each lock and unlock, until `stop`", () => {
  vi.useFakeTimers();
  const idle = { state: "active" as "active" | "idle" | "locked" | "unknown" };
  const powerMonitor = Object.assign(new EventEmitter(), { getSystemIdleState: () => idle.state });
  const sent: unknown[] = [];
  const activity = createUserActivityRuntime({
    powerMonitor: powerMonitor as never,
    sendMainWindowEvent: (...[, payload]) => void sent.push(payload),
  });

  // Sends nothing by itself; the first report comes with the tick after 15 seconds.
  activity.start();
  vi.advanceTimersByTime(15_000);
  idle.state = "locked";
  powerMonitor.emit("lock-screen");
  idle.state = "active";
  powerMonitor.emit("unlock-screen");
  idle.state = "idle";
  vi.advanceTimersByTime(15_000);
  // In order: the first tick, the lock, the unlock, and the tick that finds the user idle.
  expect(sent).toEqual([true, false, true, false].map((active) => ({ active })));

  activity.stop();
  powerMonitor.emit("lock-screen");
  vi.advanceTimersByTime(60_000);
  expect(sent).toHaveLength(4);
});

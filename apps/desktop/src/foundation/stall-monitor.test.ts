/*
 * Drives the stall monitor with a hand-moved clock and fake intervals, so that blocks and sleep
 * take no real time.
 */
import { EventEmitter } from "node:events";
import { afterEach, expect, test, vi } from "vitest";
import { startDesktopMainThreadStallMonitor } from "./stall-monitor.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("reports a long block of the main thread once, even if it begins right after a sample", () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  let now = 0;
  vi.spyOn(performance, "now").mockImplementation(() => now);
  // Moves clock and timers together, as on a free thread. Raising `now` alone imitates a block: no
  // timer fires meanwhile.
  const idle = (ms: number) => {
    for (let passed = 0; passed < ms; passed += 20) {
      now += 20;
      vi.advanceTimersByTime(20);
    }
  };
  const log = { warn: vi.fn() };
  const powerMonitor = new EventEmitter();
  const monitor = startDesktopMainThreadStallMonitor({ getContext: () => ({ pid: 7 }), log, powerMonitor });

  idle(1_000);
  // The next probe comes 20 ms later, so the gap is 370 ms, below the threshold of 400.
  now += 350;
  idle(1_000);
  // On a Mac, the clock continues during sleep, and overdue timers fire before the `resume` event.
  powerMonitor.emit("suspend");
  now += 3_600_000;
  idle(1_000);
  powerMonitor.emit("resume");
  idle(1_000);
  expect(log.warn).not.toHaveBeenCalled();
  now += 450;
  idle(3_000);
  // The gap is 450 + 20 = 470 ms. With 49 gaps of 20 ms, the sample's mean is 1450 / 50 = 29.
  expect(log.warn.mock.calls).toEqual([
    [expect.any(String), "main thread stall detected", { maxMs: 470, meanMs: 29, p99Ms: 470, pid: 7 }],
  ]);
  monitor.stop();
  now += 450;
  idle(1_000);
  expect([log.warn.mock.calls.length, powerMonitor.eventNames()]).toEqual([1, []]);
});

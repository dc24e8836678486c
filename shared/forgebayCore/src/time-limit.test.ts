/*
 * Steps a limit through fake timers and records how long each one ran.
 */
import { afterEach, expect, test, vi } from "vitest";
import { startTimeLimit } from "./time-limit.ts";

afterEach(() => vi.useRealTimers());

test("a time limit uses only short timers, since long ones run out while a Mac sleeps", () => {
  vi.useFakeTimers({ now: 0 });
  const reach = vi.fn();
  startTimeLimit(90_500, reach);
  const steps: number[] = [];
  while (reach.mock.calls.length === 0) {
    const before = Date.now();
    vi.advanceTimersToNextTimer();
    steps.push(Date.now() - before);
  }
  // 90,500 ms take 90 timers of 1,000 ms and a last one of 500 ms.
  expect([Date.now(), Math.max(...steps)]).toEqual([90_500, 1_000]);
});

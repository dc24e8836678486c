import { afterEach, expect, test, vi } from "vitest";
import { startDesktopMainThreadStallMonitor } from "./stall-monitor.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("only a long block is reported, once, also when it begins right after a sample", () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  let now = 0;
  vi.spyOn(performance, "now").mockImplementation(() => now);
  const idle = (ms: number) => {
    for (let passed = 0; passed < ms; passed += 100) {
      now += 100;
      vi.advanceTimersByTime(100);
    }
  };
  const log = { warn: vi.fn() };
  const monitor = startDesktopMainThreadStallMonitor({ getContext: () => ({ pid: 7 }), log });

  idle(1_000);
  now += 250;
  idle(1_000);
  expect(log.warn).not.toHaveBeenCalled();
  now += 450;
  idle(3_000);
  expect(log.warn.mock.calls).toEqual([
    [expect.any(String), "main thread stall detected", { maxMs: 551, meanMs: 145, p99Ms: 551, pid: 7 }],
  ]);
  monitor.stop();
  now += 450;
  idle(1_000);
  expect(log.warn).toHaveBeenCalledOnce();
});

import { afterEach, beforeEach, vi } from "vitest";

/** Gives every test of a file its own clock, which the test moves, and keeps the log to itself. */
export function useFakeTime(): void {
  beforeEach(() => {
    vi.useFakeTimers();
    for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  });
  afterEach(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
  });
}

import { afterEach, beforeEach, vi } from "vitest";

/** Gives every test of a file fake timers, and silences the console. */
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

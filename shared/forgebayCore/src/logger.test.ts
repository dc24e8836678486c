/*
 * Checks which levels are written for a value of FORGEBAY_LOG_LEVEL: case doesn't matter, and
 * unknown names, even an inherited one such as "toString", silence the logger.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createLogger } from "./logger.ts";

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

test.each([
  [undefined, []],
  ["verbose", []],
  ["toString", []],
  ["WARN", ["warn", "error"]],
  ["debug", ["debug", "info", "warn", "error"]],
])("with the level %s these lines are written: %j", (wanted, levels) => {
  // Has to come before createLogger, which reads the variable only once, when the logger is made.
  vi.stubEnv("FORGEBAY_LOG_LEVEL", wanted);
  const write = vi.spyOn(console, "error").mockReturnValue();
  const logger = createLogger("system-trust");
  for (const level of ["debug", "info", "warn", "error"] as const) logger[level]("loaded", { component: "x" });
  const lines = write.mock.calls.map(([line]) => JSON.parse(line));
  expect(lines.map((line) => line.level)).toEqual(levels);
  for (const line of lines) expect(line).toMatchObject({ message: "loaded", component: "x" });
});

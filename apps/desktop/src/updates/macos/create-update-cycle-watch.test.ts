import { expect, test } from "vitest";
import { createUpdateCycleWatch } from "./create-update-cycle-watch.ts";

type Step = Exclude<keyof ReturnType<typeof createUpdateCycleWatch>, "findOverdue" | "getEventCount">;
const HOUR_MS = 3_600_000;

test.each<[string, [Step, hoursAfter: number][], string | null]>([
  ["began none for long", [["handleHelperStarted", 2]], "cycle-start-overdue"],
  [
    "has just ended one",
    [
      ["handleHelperStarted", 1.5],
      ["handleCycleStarted", 1],
      ["handleCycleFinished", 1.9],
    ],
    null,
  ],
  ["takes its time", [["handleCycleStarted", 3.9]], null],
  [
    "says twice that it began",
    [
      ["handleCycleStarted", 3],
      ["handleCycleStarted", 1],
    ],
    "cycle-finish-overdue",
  ],
  [
    "follows one that hung",
    [
      ["handleCycleStarted", 5],
      ["handleHelperStarted", 1],
    ],
    null,
  ],
  [
    "slept with the computer",
    [
      ["handleSystemSuspend", 10],
      ["handleSystemResume", 1.9],
    ],
    null,
  ],
  [
    "waited for the user",
    [
      ["handleCycleStarted", 9],
      ["startOver", 3.9],
    ],
    null,
  ],
])("is a helper overdue that %s?", (_what, steps, rule) => {
  let nowMs = 0;
  const watch = createUpdateCycleWatch(() => nowMs);
  for (const [step, hours] of steps) {
    watch[step]();
    nowMs += hours * HOUR_MS;
  }
  expect(watch.findOverdue()?.rule ?? null).toBe(rule);
});

/*
 * Drives the watch with a hand-set clock through sequences of helper and system events, then
 * checks which limit, if any, has been reached.
 */
import { expect, test } from "vitest";
import { createUpdateCycleWatch } from "./create-update-cycle-watch.ts";

/**
 * The methods that a case can call as steps; the two that read a result are left out.
 */
type Step = Exclude<keyof ReturnType<typeof createUpdateCycleWatch>, "findOverdue" | "getEventCount">;
const HOUR_MS = 3_600_000;

// Each step is called first, then its hours pass. Two starts 3 hours apart and 1 more hour make 4
// since the first, which is overdue; a restart after 5 hours leaves just the 1 that follows.
test.each<[string, [Step, hoursAfter: number][], string | null]>([
  ["hasn't begun a cycle for long", [["handleHelperStarted", 2]], "cycle-start-overdue"],
  [
    "has just ended a cycle",
    [
      ["handleHelperStarted", 1.5],
      ["handleCycleStarted", 1],
      ["handleCycleFinished", 1.9],
    ],
    null,
  ],
  ["takes its time", [["handleCycleStarted", 3.9]], null],
  [
    "reports a cycle's start twice",
    [
      ["handleCycleStarted", 3],
      ["handleCycleStarted", 1],
    ],
    "cycle-finish-overdue",
  ],
  [
    "replaces one that hung",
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
])("reports what is overdue with a helper that %s: $2", (_what, steps, rule) => {
  let nowMs = 0;
  const watch = createUpdateCycleWatch(() => nowMs);
  for (const [step, hours] of steps) {
    watch[step]();
    nowMs += hours * HOUR_MS;
  }
  expect(watch.findOverdue()?.rule ?? null).toBe(rule);
});

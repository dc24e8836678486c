import { expect, test, vi } from "vitest";
import { runProgram } from "./run-program.ts";
import { runTogether } from "./run-together.ts";
import { runUntilStopped } from "./stop-signal.ts";

test("a failure stops the other steps, and the programs that they run", async () => {
  const stopped = new Error("stopped");
  const ended: unknown[] = [];
  const sleep = () => runProgram("sleep", ["1000"]).catch((error) => ended.push(error));
  await expect(
    runTogether(
      sleep,
      () => runTogether(sleep, async () => "done"),
      () => Promise.reject(stopped),
    ),
  ).rejects.toBe(stopped);
  expect(ended).toEqual([stopped, stopped]);

  const controller = new AbortController();
  const later = vi.fn(async () => {});
  const running = runUntilStopped(controller.signal, async () => {
    await runTogether(sleep, sleep);
    await runTogether(later);
  });
  controller.abort(stopped);
  await expect(running).rejects.toBe(stopped);
  expect(later).not.toHaveBeenCalled();
  expect(
    await runTogether(
      async () => 1,
      async () => "2",
    ),
  ).toEqual([1, "2"]);
});

/*
 * Writes to a real stream and checks which pieces `gatherOutput` hands on, with a faked
 * `setTimeout` so that the test decides when the gathering ends.
 */
import { PassThrough } from "node:stream";
import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { gatherOutput } from "./gather-output.ts";

test("passes on short chunks at once, gathers those after a long one, and holds all back during a pause", async () => {
  // `setImmediate` stays real, since `write` waits for it to let the stream's `readable` event
  // arrive.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const output = new PassThrough();
  const pieces: string[] = [];
  const { pause, resume } = gatherOutput(output, (bytes) => void pieces.push(String(bytes)));
  const write = async (...texts: string[]) => {
    for (const text of texts) output.write(text);
    await nextTurn();
  };
  await write("key");
  await write("y");
  expect(pieces).toEqual(["key", "y"]);
  // 4,096 bytes exceed the limit of 4,000, so "a" and "b" wait for the timer and arrive as one
  // piece.
  const long = "x".repeat(4_096);
  await write(long);
  await write("a", "b");
  expect(pieces).toEqual(["key", "y", long]);
  vi.runAllTimers();
  expect(pieces).toEqual(["key", "y", long, "ab"]);

  pause();
  await write("c");
  expect(pieces).toHaveLength(4);
  resume();
  expect(pieces.at(-1)).toBe("c");
});

/*
 * Runs `watchAnswers` on a fake clock, with a channel whose answers the test gives by hand.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { PageChannel } from "../chromium/page-channel.ts";
import { watchAnswers } from "./watch-answers.ts";

afterEach(() => vi.useRealTimers());

test("a stuck page is reported once, however much input waits, and a slow one isn't", async () => {
  vi.useFakeTimers();
  const waiting: (() => void)[] = [];
  const send = () => new Promise<void>((resolve) => waiting.push(resolve));
  const events: string[] = [];
  const input = watchAnswers({ send } as unknown as PageChannel, (event) => events.push(event));

  for (let key = 0; key < 5; key++) void input.send("Input.dispatchKeyEvent", { type: "char" });
  // The answers come 4 s apart. That makes 12 s in all, but each answer restarts the 5 s limit, so
  // nothing is reported.
  for (const answer of waiting.splice(0, 3)) {
    await vi.advanceTimersByTimeAsync(4_000);
    answer();
  }
  expect(events).toEqual([]);

  await vi.advanceTimersByTimeAsync(20_000);
  expect(events).toEqual(["unresponsive"]);
  // The first three answers were removed above, so these are the last two. Only the first of them
  // finds the page stuck and reports "responsive".
  for (const answer of waiting) answer();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(events).toEqual(["unresponsive", "responsive"]);
});

/*
 * Feeds the pace byte counts around its threshold and watches whether the stream is paused and how
 * often the page is asked. Only timeouts are faked, so the waiting limits pass at once.
 */
import { Readable } from "node:stream";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ASKED_AFTER_BYTES, createOutputPace } from "./create-output-pace.ts";

const ANSWER = "\x1b[?29741;0$y";

beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => void vi.useRealTimers());

function start() {
  const ask = vi.fn();
  // Never delivers data; only its paused flag matters.
  const output = new Readable({ read() {} });
  const pace = createOutputPace({ ask, output });
  // Pours exactly the threshold: the first call triggers the question, and a second one without an
  // answer pauses the output.
  return { ...pace, ask, isHeld: () => output.isPaused(), pour: () => pace.add(Buffer.alloc(ASKED_AFTER_BYTES, "x")) };
}

test("pauses the output while the page draws slowly, and keeps the page's answers from the program", () => {
  const { ask, isHeld, pour, takeAnswer } = start();
  pour();
  expect([ask.mock.calls.length, isHeld()]).toEqual([1, false]);
  pour();
  expect([ask.mock.calls.length, isHeld()]).toEqual([1, true]);
  expect(takeAnswer("a\x1b[0n")).toBe("a\x1b[0n");
  expect(isHeld()).toBe(true);
  expect(takeAnswer(`a${ANSWER}b`)).toBe("ab");
  expect(isHeld()).toBe(false);
  pour();
  expect(ask).toHaveBeenCalledTimes(2);
});

test("waits one second for a page that has never answered, and 30 seconds for one that has", () => {
  const { isHeld, pour, takeAnswer } = start();
  // The order matters: the answer at the end of the first round is what raises the second round's
  // limit to 30 seconds.
  for (const limitMs of [1_000, 30_000]) {
    pour();
    pour();
    vi.advanceTimersByTime(limitMs - 1);
    expect(isHeld()).toBe(true);
    vi.advanceTimersByTime(1);
    expect(isHeld()).toBe(false);
    takeAnswer(ANSWER);
  }
});

test.each([
  ["a change of colour", "\x1b[3", "1m"],
  ["a lone escape", "\x1b", "[31m"],
  ["a change of the character set", "\x1b(", "B"],
  ["copied text", "\x1b]52;c;YWJj", "ZGVm\x07"],
  ["a title with a two-byte end", "\x1b]0;title\x1b", "\\"],
  ["a character", Buffer.from("漢").subarray(0, 2), Buffer.from("漢").subarray(2)],
])("doesn't ask the page for an answer in the middle of %s", (_name, begun, rest) => {
  const { add, ask } = start();
  // The threshold is passed here already, so only the unfinished ending holds the question back.
  add(Buffer.concat([Buffer.alloc(ASKED_AFTER_BYTES, "x"), Buffer.from(begun)]));
  expect(ask).not.toHaveBeenCalled();
  add(Buffer.from(rest));
  expect(ask).toHaveBeenCalledTimes(1);
});

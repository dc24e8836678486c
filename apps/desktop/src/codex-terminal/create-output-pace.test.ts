import { Readable } from "node:stream";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ASKED_AFTER_BYTES, createOutputPace } from "./create-output-pace.ts";

const ANSWER = "\x1b[?29741;0$y";

beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => void vi.useRealTimers());

function start() {
  const ask = vi.fn();
  const output = new Readable({ read() {} });
  const pace = createOutputPace({ ask, output });
  return { ...pace, ask, isHeld: () => output.isPaused(), pour: () => pace.add(Buffer.alloc(ASKED_AFTER_BYTES, "x")) };
}

test("a program waits for a page that draws slowly, and hears nothing of it", () => {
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

test("a page that never answers holds a program up for a second, one that has answered before for half a minute", () => {
  const { isHeld, pour, takeAnswer } = start();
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
  ["a colour", "\x1b[3", "1m"],
  ["a lone escape", "\x1b", "[31m"],
  ["a character set", "\x1b(", "B"],
  ["copied text", "\x1b]52;c;YWJj", "ZGVm\x07"],
  ["a title with a long end", "\x1b]0;title\x1b", "\\"],
  ["a character", Buffer.from("漢").subarray(0, 2), Buffer.from("漢").subarray(2)],
])("nothing is asked within %s", (_name, begun, rest) => {
  const { add, ask } = start();
  add(Buffer.concat([Buffer.alloc(ASKED_AFTER_BYTES, "x"), Buffer.from(begun)]));
  expect(ask).not.toHaveBeenCalled();
  add(Buffer.from(rest));
  expect(ask).toHaveBeenCalledTimes(1);
});

/*
 * Checks that the reader puts lines together from any chunks, and that it limits both the length
 * of a line and the kept end.
 */
import { expect, test } from "vitest";
import { createOutputReader } from "./create-output-reader.ts";

test("lines arrive whole, however the output is split into chunks", () => {
  const lines: string[] = [];
  const reader = createOutputReader((line) => lines.push(line));
  // Single bytes split "ö", "ß" and "€" in the middle, so the decoder has to hold incomplete
  // characters back.
  for (const byte of Buffer.from("größer\n\n€ 5\nlast")) reader.read(Buffer.of(byte));
  expect(lines).toEqual(["größer", "", "€ 5"]);
  reader.finish();
  expect(lines.at(-1)).toBe("last");
});

test("skips overlong lines, and keeps only the end of the output", () => {
  const lines: string[] = [];
  const reader = createOutputReader((line) => lines.push(line));
  reader.read(Buffer.from("first\n"));
  // Makes one line of 6,553,600 characters, far over the limit of 262,144. The JSON after it
  // belongs to the same line and is skipped with it.
  for (let count = 0; count < 100; count++) reader.read(Buffer.alloc(65_536, "x"));
  reader.read(Buffer.from('{"a":1}\nnext\n'));
  expect(lines).toEqual(["first", "next"]);
  expect(reader.readEnd().length).toBeLessThan(65_536);
  expect(reader.readEnd()).toMatch(/x\{"a":1\}\nnext\n$/);
});

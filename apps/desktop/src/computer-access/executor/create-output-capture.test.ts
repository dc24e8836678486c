import { expect, test } from "vitest";
import { createOutputCapture } from "./create-output-capture.ts";

const letters = (count: number) => Buffer.alloc(count, "x");

test.each<
  [what: string, output: [stdout: Buffer, stderr?: Buffer], inline: [number, number], fullBytes: number | null]
>([
  ["just fits", [letters(65_536)], [65_536, 0], null],
  ["is too long to be sent inline", [letters(70_000)], [65_536, 0], 70_000],
  ["exceeds even the full output's limit", [letters(6_000_000)], [65_536, 0], 5_242_880],
  ["comes from both streams", [letters(40_000), letters(40_000)], [40_000, 25_536], 80_000],
  ["is cut in the middle of an emoji", [Buffer.concat([letters(65_533), Buffer.from("😀")])], [65_533, 0], 65_537],
  ["isn't text", [Buffer.alloc(30_000, 0xff)], [65_535, 0], 30_000],
])("output that %s is kept whole or marked as truncated", (_what, [stdout, stderr], inline, fullBytes) => {
  const capture = createOutputCapture();
  for (let at = 0; at < stdout.length; at += 9_999) capture.add("stdout", stdout.subarray(at, at + 9_999));
  if (stderr) capture.add("stderr", stderr);
  const { fullOutput, truncated, ...output } = capture.read();
  expect([output.stdout, output.stderr].map((text) => Buffer.byteLength(text))).toEqual(inline);
  expect(fullOutput?.length ?? null).toBe(fullBytes);
  expect(truncated).toBe(stdout.length === 6_000_000);
  expect(fullOutput?.toString().endsWith("\n[Output truncated at 5 MB.]\n") ?? false).toBe(truncated);
});

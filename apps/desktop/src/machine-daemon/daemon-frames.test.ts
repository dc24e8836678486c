/*
 * Checks which large frames are parsed: one long text full of escaped quotes and brackets is, a
 * million tiny values or texts are refused with null.
 */
import { expect, test } from "vitest";
import { parseDaemonFrame } from "./daemon-frames.ts";

const MANY = 1_000_000;

test.each([
  ["a long text", JSON.stringify({ data: '\\"[],'.repeat(MANY), more: [1] }), true],
  ["a million values", `{"data":"\\\\","more":[${"[],".repeat(MANY)}0]}`, false],
  ["a million texts", `{"more":[${'"",'.repeat(MANY)}0]}`, false],
])("a machine's frame with %s doesn't block the client", (_name, text, isRead) => {
  expect(parseDaemonFrame(Buffer.from(text))).toEqual(isRead ? JSON.parse(text) : null);
});

import { expect, test } from "vitest";
import { parseDaemonFrame } from "./daemon-frames.ts";

const MANY = 1_000_000;

test.each([
  ["a long text", JSON.stringify({ data: '\\"[],'.repeat(MANY), more: [1] }), true],
  ["no end of values", `{"data":"\\\\","more":[${"[],".repeat(MANY)}0]}`, false],
  ["no end of texts", `{"more":[${'"",'.repeat(MANY)}0]}`, false],
])("a machine's frame with %s never holds the client up", (_name, text, isRead) => {
  expect(parseDaemonFrame(Buffer.from(text))).toEqual(isRead ? JSON.parse(text) : null);
});

/*
 * Runs a small script as a real child process to check its argument, messages in both directions
 * and its exit event.
 */
import type { EventEmitter } from "node:events";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { utilityProcess } from "./utility-process.ts";

test("a utility process gets early messages, answers, and ends when told", async () => {
  const folder = mkdtempSync(join(tmpdir(), "utility-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const script = join(folder, "echo.cjs");
  // The script listens only after 20 ms, so the message posted right after the fork must be kept
  // until then.
  writeFileSync(
    script,
    "setTimeout(() => process.parentPort.on('message', ({ data }) => process.parentPort.postMessage([process.argv[2], data])), 20)",
  );
  const child = utilityProcess.fork(script, ["argument"]);
  const events = child as unknown as EventEmitter;
  child.postMessage({ bytes: new Uint8Array([1, 2]) });
  expect(await once(events, "message")).toEqual([["argument", { bytes: new Uint8Array([1, 2]) }]]);
  child.kill();
  expect(await once(events, "exit")).toHaveLength(1);
  // The process has exited by now, so the test passes only if this call doesn't throw.
  child.postMessage("too late");
});

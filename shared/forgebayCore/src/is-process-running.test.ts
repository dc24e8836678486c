/*
 * Checks on Linux that a process that has ended but is still listed counts as not running, while
 * its living parent does.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { expect, test, vi } from "vitest";
import { isProcessRunning } from "./is-process-running.ts";

test.runIf(process.platform === "linux")("a zombie process doesn't count as running", async ({ signal }) => {
  // The shell prints the child's process ID and then becomes sleep, which never collects the
  // child's exit code. Without exec, the shell could do so and the zombie would vanish.
  using parent = spawn("sh", ["-c", "true & echo $!; exec sleep 60"], { signal, killSignal: "SIGKILL" });
  // An abort by the signal emits "error", which would be thrown if nobody listened.
  parent.on("error", () => {});
  const [pid] = await once(parent.stdout, "data");
  await vi.waitFor(() => expect(isProcessRunning(Number(pid))).toBe(false));
  expect(isProcessRunning(parent.pid)).toBe(true);
});

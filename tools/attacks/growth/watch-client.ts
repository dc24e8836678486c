import { readFileSync, writeFileSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { createControlClient } from "../../shell/src/control/connect-controls.ts";

/** The most that some work has cost the client's main process. */
export interface Costs {
  /** The longest time without an answer. */
  longestMs: number;
  megabytes: number;
}

/** Queries the client again and again until the parent process sends a message: `watch-client.ts SOCKET PID`. */
const [socket, pid] = process.argv.slice(2);
const { connect, controls } = createControlClient(socket!);
await connect(AbortSignal.timeout(10_000));
// Resets the peak memory (VmHWM) that the kernel has noted.
writeFileSync(`/proc/${pid}/clear_refs`, "5");
let longestMs = 0;
process.once("message", () => {
  const [, kilobytes] = /^VmHWM:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, "utf8"))!;
  const costs: Costs = { longestMs: Math.round(longestMs), megabytes: Math.round(Number(kilobytes) / 1024) };
  process.send!(costs, () => process.exit());
});
process.once("disconnect", () => process.exit());
process.send!("ready");
for (;;) {
  const askedAt = performance.now();
  await controls.state();
  longestMs = Math.max(longestMs, performance.now() - askedAt);
  await sleep(5);
}

import { readFileSync } from "node:fs";

/** Sends a signal to a process; 0 only asks whether it is there. */
export type ProcessProbe = Pick<NodeJS.Process, "kill">;

export function isProcessRunning(pid: unknown, processProbe: ProcessProbe = process): boolean {
  if (!isProcessId(pid)) return false;
  try {
    return processProbe.kill(pid, 0) && !isZombie(pid);
  } catch (error) {
    // Another user's process can't be signalled, and runs.
    return (error as NodeJS.ErrnoException).code !== "ESRCH";
  }
}

/** It has ended, and stays listed until its parent asks how. In many containers nobody does. */
function isZombie(pid: number): boolean {
  try {
    return readFileSync(`/proc/${pid}/stat`, "latin1").split(") ").at(-1)!.startsWith("Z");
  } catch {
    // Only Linux has such files.
    return false;
  }
}

export function isProcessId(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) > 0;
}

import { readFileSync } from "node:fs";

/** Sends signal 0 to a process, which only checks whether the process exists. */
export type ProcessProbe = Pick<NodeJS.Process, "kill">;

export function isProcessRunning(pid: unknown, processProbe: ProcessProbe = process): boolean {
  if (!isProcessId(pid)) return false;
  try {
    return processProbe.kill(pid, 0) && !isZombie(pid);
  } catch (error) {
    // Another user's process can't be signalled, but it runs.
    return (error as NodeJS.ErrnoException).code !== "ESRCH";
  }
}

/** Whether the process has ended, but is still listed: in many containers, no parent ever reads its exit code. */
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

/** Sends a signal to a process; 0 only asks whether it is there. */
export type ProcessProbe = Pick<NodeJS.Process, "kill">;

export function isProcessRunning(pid: unknown, processProbe: ProcessProbe = process): boolean {
  if (!isProcessId(pid)) return false;
  try {
    return processProbe.kill(pid, 0);
  } catch (error) {
    // Another user's process can't be signalled, and runs.
    return (error as NodeJS.ErrnoException).code !== "ESRCH";
  }
}

export function isProcessId(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) > 0;
}

import { findMarkedProcesses } from "@orvane/shell/driver/marked-processes";

/**
 * In the environment of all that runs on the machine with this home folder. What the person has started there has only the
 * path.
 */
export function markPrograms(homeDir: string): string {
  return `HOME=${homeDir}`;
}

/** Ends all that runs on that machine, wherever its parents went, but for the calling process. Linux only. */
export function killPrograms(homeDir: string): void {
  for (const { pid } of findMarkedProcesses(markPrograms(homeDir))) {
    try {
      if (pid !== process.pid) process.kill(pid, "SIGKILL");
    } catch {
      // It has ended by itself.
    }
  }
}

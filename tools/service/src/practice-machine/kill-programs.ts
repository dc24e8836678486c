import { findMarkedProcesses } from "@orvane/shell/driver/marked-processes";

/**
 * The environment variable that all programs of the machine with this home folder have. The path alone would also match
 * programs that the person has started in that folder.
 */
export function markPrograms(homeDir: string): string {
  return `HOME=${homeDir}`;
}

/** Kills all programs of the machine, also those whose parents have ended, but not the calling process. */
export function killPrograms(homeDir: string): void {
  for (const { pid } of findMarkedProcesses(markPrograms(homeDir))) {
    try {
      if (pid !== process.pid) process.kill(pid, "SIGKILL");
    } catch {
      // The program has ended by itself.
    }
  }
}

import { findMarkedProcesses } from "@orvane/shell/driver/marked-processes";

/** Ends all that runs on the machine with this folder, wherever its parents went, but for the calling process. Linux only. */
export function killPrograms(folder: string): void {
  for (const { pid } of findMarkedProcesses(folder)) {
    try {
      if (pid !== process.pid) process.kill(pid, "SIGKILL");
    } catch {
      // It has ended by itself.
    }
  }
}

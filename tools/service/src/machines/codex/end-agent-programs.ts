import { areGone, findMarkedProcesses } from "@orvane/shell/driver/marked-processes";

const PATIENCE_MS = 2_000;

/** Ends in steps what a machine's agents have started. Each command has a session of its own, and outlives the CLI. */
export async function endAgentPrograms(codexHome: string): Promise<void> {
  for (const signal of ["SIGTERM", "SIGKILL"] as const) {
    signalAgentPrograms(codexHome, signal);
    if (await areGone(mark(codexHome), PATIENCE_MS)) return;
  }
}

/** Reaches all of them, and their CLI, but not the calling process. */
export function signalAgentPrograms(codexHome: string, signal: NodeJS.Signals): void {
  for (const { pid } of findMarkedProcesses(mark(codexHome))) {
    try {
      if (pid !== process.pid) process.kill(pid, signal);
    } catch {
      // It has ended by itself.
    }
  }
}

/** Other folders' names may begin like this one's. */
const mark = (codexHome: string) => `CODEX_HOME=${codexHome}\0`;

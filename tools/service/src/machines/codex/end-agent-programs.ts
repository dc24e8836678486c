import { areGone, findMarkedProcesses } from "@orvane/shell/driver/marked-processes";

const PATIENCE_MS = 2_000;

/** Ends agents' programs, by force if necessary. Each command has a session of its own, so it outlives the CLI. */
export async function endAgentPrograms(codexHome: string): Promise<void> {
  for (const signal of ["SIGTERM", "SIGKILL"] as const) {
    signalAgentPrograms(codexHome, signal);
    if (await areGone(mark(codexHome), PATIENCE_MS)) return;
  }
}

/** Sends a signal to all programs that a machine's agents have started, and to the CLI, but not to this process. */
export function signalAgentPrograms(codexHome: string, signal: NodeJS.Signals): void {
  for (const { pid } of findMarkedProcesses(mark(codexHome))) {
    try {
      if (pid !== process.pid) process.kill(pid, signal);
    } catch {
      // The process has ended by itself.
    }
  }
}

/** Includes the null byte that ends the variable, as another machine's CODEX_HOME may begin with the same path. */
const mark = (codexHome: string) => `CODEX_HOME=${codexHome}\0`;

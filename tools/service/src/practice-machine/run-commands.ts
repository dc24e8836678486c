import { spawn } from "node:child_process";

/** A command that was started, and usually runs until the machine stops. */
export interface RunningCommand {
  command: string;
  /** The end of what it has written. */
  output: string;
  /** Null while the command runs. */
  exitCode: number | null;
  /** The time at which the command has started, or ended. */
  changedAt: number;
}

const KEPT_LENGTH = 4_000;

export function runCommands(
  entries: readonly { command: string }[],
  place: { cwd: string; env: NodeJS.ProcessEnv },
): RunningCommand[] {
  return entries.map(({ command }) => {
    const running: RunningCommand = { command, output: "", exitCode: null, changedAt: Date.now() };
    const child = spawn("sh", ["-c", command], { ...place, stdio: ["ignore", "pipe", "pipe"] });
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding("utf8").on("data", (text: string) => {
        running.output = (running.output + text).slice(-KEPT_LENGTH);
      });
    }
    const end = (exitCode: number | null) => Object.assign(running, { exitCode: exitCode ?? 1, changedAt: Date.now() });
    child.on("exit", end);
    // The folder is missing, for example after somebody has moved the project.
    child.on("error", ({ message }) => {
      running.output = `It can't start in ${place.cwd}: ${message}`;
      end(null);
    });
    return running;
  });
}

export function hasEnded({ exitCode }: RunningCommand): boolean {
  return exitCode !== null;
}

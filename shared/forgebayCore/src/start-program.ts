import { type ChildProcess, type ChildProcessWithoutNullStreams, spawn } from "node:child_process";

/** A program that doesn't end when asked is killed after this time. */
const KILL_DELAY_MS = 2_000;

export interface StartProgramOptions {
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  /** Goes to standard input, which is closed in any case. */
  input?: string | Uint8Array | null;
}

let lastStart = Promise.resolve();

/** Wait for it before a start, which holds this whole process up for a moment: windows are answered in between. */
export function takeStartTurn(): Promise<void> {
  lastStart = lastStart.then(() => new Promise((resolve) => setImmediate(resolve)));
  return lastStart;
}

/** Starts a program without a shell. The caller reads both outputs and waits for "error" and "close". */
export function startProgram(
  command: string,
  args: readonly string[],
  { cwd, env, input = null }: StartProgramOptions = {},
): ChildProcessWithoutNullStreams {
  const child = spawn(command, args, { cwd, env: env ?? process.env, windowsHide: true });
  // With too many files open there are no pipes, and the reason comes before the caller can listen.
  child.on("error", () => {});
  if (!child.stdin) throw new Error(`${command} can't be started: too many files are open.`);
  // A program may end without reading everything; its exit code tells whether that was right.
  child.stdin.on("error", () => {}).end(input ?? undefined);
  return child;
}

/** Asks the program to end, then makes it. Nobody reads its output any more. */
export function stopProgram(child: ChildProcess): void {
  child.stdout?.destroy();
  child.stderr?.destroy();
  if (child.exitCode !== null || child.signalCode !== null) return;
  child.kill();
  const timer = setTimeout(() => child.kill("SIGKILL"), KILL_DELAY_MS).unref();
  child.once("exit", () => clearTimeout(timer));
}

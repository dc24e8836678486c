import { type ChildProcess, type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { delimiter, isAbsolute } from "node:path";
import { getStopSignal } from "./stop-signal.ts";
import { delay } from "./time-limit.ts";

/** A program that doesn't end when asked is killed after this time. */
const KILL_DELAY_MS = 2_000;
const LAST_WORDS_MS = 200;

export interface StartProgramOptions {
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  /** Written to standard input, which is then closed. Without it, standard input is closed at once. */
  input?: string | Uint8Array | null;
  /**
   * Runs the program in a process group of its own: signals reach everything that it starts, and it ends with this
   * process. It has no terminal.
   */
  ownGroup?: boolean;
}

const groupLeaders = new WeakSet<ChildProcess>();
/** Process groups whose outputs are still open. */
const groups = new Set<ChildProcess>();
process.on("exit", () => {
  for (const child of groups) signalProgram(child, "SIGTERM");
});

let lastStart = Promise.resolve();

/**
 * Await this before starting a program: each start blocks this process for a moment. The wait lets windows respond.
 */
export function takeStartTurn(): Promise<void> {
  lastStart = lastStart.then(() => new Promise((resolve) => setImmediate(resolve)));
  return lastStart;
}

/**
 * Starts a program without a shell. The caller reads both outputs and waits for "error" and "close". The program is
 * stopped with the step that has started it (`runUntilStopped`).
 */
export function startProgram(
  command: string,
  args: readonly string[],
  { cwd, env, input = null, ownGroup = false }: StartProgramOptions = {},
): ChildProcessWithoutNullStreams {
  const stopSignal = getStopSignal();
  stopSignal?.throwIfAborted();
  // Windows has no process groups.
  const detached = ownGroup && process.platform !== "win32";
  const child = spawn(command, args, { cwd, detached, env: withAbsolutePath(env ?? process.env), windowsHide: true });
  // With too many files open there are no pipes, and "error" comes before the caller can listen.
  child.on("error", () => {});
  if (!child.stdin) throw new Error(`${command} can't be started: too many files are open.`);
  // A program may end without reading everything; its exit code tells whether that was right.
  child.stdin.on("error", () => {}).end(input ?? undefined);
  if (detached) {
    groupLeaders.add(child);
    groups.add(child);
    // Signal 0 reaches no process: it only lets `signalProgram` forget the group if nothing of it is left.
    child.once("exit", () => signalProgram(child, 0));
    child.once("close", () => groups.delete(child));
  }
  if (stopSignal) {
    const stop = () => stopProgram(child);
    stopSignal.addEventListener("abort", stop);
    child.once("close", () => stopSignal.removeEventListener("abort", stop));
  }
  return child;
}

/** Removes relative folders from PATH: in the folder where a program starts, they may lead to a malicious one. */
export function withAbsolutePath(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  if (env.PATH === undefined) return env;
  return { ...env, PATH: env.PATH.split(delimiter).filter(isAbsolute).join(delimiter) };
}

/** Signals the program or, if it has a process group of its own, what is left of that group. */
export function signalProgram(child: ChildProcess, signal: NodeJS.Signals | 0): void {
  if (!groupLeaders.has(child) || !child.pid) return void child.kill(signal);
  try {
    process.kill(-child.pid, signal);
  } catch {
    // Forgets the group: it is gone, and another group may get its id.
    groupLeaders.delete(child);
  }
}

/** Asks processes to end, then kills those that haven't. */
export async function endInSteps(send: (signal: NodeJS.Signals) => void, graceMs = KILL_DELAY_MS): Promise<void> {
  send("SIGTERM");
  await delay(graceMs);
  send("SIGKILL");
}

/** Asks the program to end, then kills it. What it writes until then can still be read. */
export async function endProgram(child: ChildProcess, graceMs?: number): Promise<void> {
  await endInSteps((signal) => signalProgram(child, signal), graceMs);
  // A process that has left the group may keep the outputs open.
  closeOutputs(child);
}

/** Closes the program's outputs, asks it to end, then kills it. */
export function stopProgram(child: ChildProcess): void {
  closeOutputs(child);
  if (child.exitCode === null && child.signalCode === null) void endProgram(child);
}

/**
 * Closes a program's outputs soon after its end, once nothing more comes: processes that it has left in the background
 * may keep them open for ever. Only for outputs that are read as they come.
 */
export function closeOutputsAfterEnd(child: ChildProcessWithoutNullStreams): void {
  let size = 0;
  for (const output of [child.stdout, child.stderr]) {
    output.on("data", (chunk: Buffer) => {
      size += chunk.length;
    });
  }
  child.once("exit", closeOnceQuiet);

  function closeOnceQuiet(): void {
    const sizeBefore = size;
    const check = () => (size === sizeBefore ? closeOutputs(child) : closeOnceQuiet());
    // After a busy moment, timers run before output that has already arrived is read, and `setImmediate` after it.
    setTimeout(() => setImmediate(check), LAST_WORDS_MS).unref();
  }
}

function closeOutputs({ stderr, stdout }: ChildProcess): void {
  stdout?.destroy();
  stderr?.destroy();
}

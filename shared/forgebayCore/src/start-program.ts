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
  /** Goes to standard input, which is closed in any case. */
  input?: string | Uint8Array | null;
  /** Signals then reach everything that the program starts itself, and it ends with this process. It has no terminal. */
  ownGroup?: boolean;
}

const groupLeaders = new WeakSet<ChildProcess>();
/** Those whose outputs are still open. */
const groups = new Set<ChildProcess>();
process.on("exit", () => {
  for (const child of groups) signalProgram(child, "SIGTERM");
});

let lastStart = Promise.resolve();

/** Wait for it before a start, which holds this whole process up for a moment: windows are answered in between. */
export function takeStartTurn(): Promise<void> {
  lastStart = lastStart.then(() => new Promise((resolve) => setImmediate(resolve)));
  return lastStart;
}

/**
 * Starts a program without a shell. The caller reads both outputs and waits for "error" and "close". It ends with the step
 * in which it is started.
 */
export function startProgram(
  command: string,
  args: readonly string[],
  { cwd, env, input = null, ownGroup = false }: StartProgramOptions = {},
): ChildProcessWithoutNullStreams {
  const stopSignal = getStopSignal();
  stopSignal?.throwIfAborted();
  // Windows has no such groups.
  const detached = ownGroup && process.platform !== "win32";
  const child = spawn(command, args, { cwd, detached, env: withAbsolutePath(env ?? process.env), windowsHide: true });
  // With too many files open there are no pipes, and the reason comes before the caller can listen.
  child.on("error", () => {});
  if (!child.stdin) throw new Error(`${command} can't be started: too many files are open.`);
  // A program may end without reading everything; its exit code tells whether that was right.
  child.stdin.on("error", () => {}).end(input ?? undefined);
  if (detached) {
    groupLeaders.add(child);
    groups.add(child);
    // Only looks whether anything of the group is left.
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

/** Relative places lead into the folder in which a program starts. That may be anybody's, and hold a program of the same name. */
export function withAbsolutePath(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  if (env.PATH === undefined) return env;
  return { ...env, PATH: env.PATH.split(delimiter).filter(isAbsolute).join(delimiter) };
}

/** Does nothing when the program has ended. */
export function signalProgram(child: ChildProcess, signal: NodeJS.Signals | 0): void {
  if (!groupLeaders.has(child) || !child.pid) return void child.kill(signal);
  try {
    process.kill(-child.pid, signal);
  } catch {
    // The group is gone, and another one may get its number.
    groupLeaders.delete(child);
  }
}

/** Asks for an end, then brings it about, also for those of a group who ignore what they are asked. */
export async function endInSteps(send: (signal: NodeJS.Signals) => void, graceMs = KILL_DELAY_MS): Promise<void> {
  send("SIGTERM");
  await delay(graceMs);
  send("SIGKILL");
}

/** Asks the program to end, then makes it. What it writes until then can still be read. */
export async function endProgram(child: ChildProcess, graceMs?: number): Promise<void> {
  await endInSteps((signal) => signalProgram(child, signal), graceMs);
  // Who has left the group may still hold them open.
  closeOutputs(child);
}

/** Asks the program to end, then makes it. Nobody reads its output any more. */
export function stopProgram(child: ChildProcess): void {
  closeOutputs(child);
  if (child.exitCode === null && child.signalCode === null) void endProgram(child);
}

/**
 * For a program whose outputs are read as they come: what it leaves in the background may hold them open for ever. They close
 * soon after its end, once nothing more comes.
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
    // After a busy moment a timer goes before output that has long been there, and this doesn't.
    setTimeout(() => setImmediate(check), LAST_WORDS_MS).unref();
  }
}

function closeOutputs({ stderr, stdout }: ChildProcess): void {
  stdout?.destroy();
  stderr?.destroy();
}

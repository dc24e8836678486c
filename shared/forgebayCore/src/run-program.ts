import {
  closeOutputsAfterEnd,
  type StartProgramOptions,
  startProgram,
  stopProgram,
  takeStartTurn,
} from "./start-program.ts";
import { throwIfStopped } from "./stop-signal.ts";
import { startTimeLimit } from "./time-limit.ts";

const DEFAULT_MAX_BUFFER = 100 * 1024 * 1024;

export interface RunProgramOptions extends StartProgramOptions {
  /** Limit for standard output and for standard error, in bytes. */
  maxBuffer?: number;
  timeoutMessage?: string | null;
  timeoutMs?: number | null;
}

export interface ProgramResult {
  /** Null if a signal ended the program. */
  exitCode: number | null;
  stdout: string;
  stderr: string;
}

/**
 * Runs a program without a shell and collects what it writes, whatever its exit code. Fails when it can't be started,
 * takes too long, writes too much or is ended by SIGTERM.
 */
export async function runProgram(
  command: string,
  args: readonly string[],
  options: RunProgramOptions = {},
): Promise<ProgramResult> {
  const { maxBuffer = DEFAULT_MAX_BUFFER, timeoutMessage, timeoutMs = null, ...startOptions } = options;
  const { promise, resolve, reject } = Promise.withResolvers<ProgramResult>();
  await takeStartTurn();
  const child = startProgram(command, args, startOptions);
  const chunks = { stdout: [] as Buffer[], stderr: [] as Buffer[] };
  const read = (name: keyof typeof chunks) => Buffer.concat(chunks[name]).toString("utf8");
  const timedOut = () => new Error(timeoutMessage?.trim() || `${command} timed out.`);

  for (const name of ["stdout", "stderr"] as const) {
    let size = 0;
    child[name].on("data", (chunk: Buffer) => {
      size += chunk.length;
      if (size > maxBuffer) giveUp(new Error(`${command} wrote more than ${maxBuffer} bytes.`));
      else chunks[name].push(chunk);
    });
  }
  closeOutputsAfterEnd(child);
  const endLimit = timeoutMs === null ? () => {} : startTimeLimit(timeoutMs, () => giveUp(timedOut()));
  child.on("error", giveUp).on("close", (exitCode, signal) => {
    endLimit();
    if (signal === "SIGTERM") reject(timedOut());
    else resolve({ exitCode, stdout: read("stdout"), stderr: read("stderr") });
  });
  try {
    return await promise;
  } finally {
    throwIfStopped();
  }

  /** Doesn't wait until the outputs close: a process that the program has started may keep them open. */
  function giveUp(error: Error) {
    endLimit();
    reject(error);
    stopProgram(child);
  }
}

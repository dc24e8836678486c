import { type StartCommandOptions, startCommand, stopCommand, takeStartTurn } from "./start-command.ts";

const DEFAULT_MAX_BUFFER = 100 * 1024 * 1024;
/** Of what a failed program wrote, this much of the end goes into the error. */
const MAX_ERROR_TEXT_LENGTH = 64 * 1024;
/** Longest wait for git's answer: the history of a very big repository takes many seconds. */
const GIT_TIMEOUT_MS = 30_000;

export interface RunCommandOptions extends StartCommandOptions {
  /** Limit for standard output and for standard error, in bytes. */
  maxBuffer?: number;
  timeoutMessage?: string | null;
  timeoutMs?: number | null;
}

export interface CommandOutput {
  stdout: string;
  stderr: string;
}

/** Runs a program without a shell and collects what it writes. */
export async function runCommand(
  command: string,
  args: readonly string[],
  options: RunCommandOptions = {},
): Promise<CommandOutput> {
  const { maxBuffer = DEFAULT_MAX_BUFFER, timeoutMessage, timeoutMs = null, ...startOptions } = options;
  const { promise, resolve, reject } = Promise.withResolvers<CommandOutput>();
  await takeStartTurn();
  const child = startCommand(command, args, startOptions);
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
  const timer =
    timeoutMs !== null && Number.isFinite(timeoutMs)
      ? setTimeout(() => giveUp(timedOut()), Math.max(0, timeoutMs))
      : undefined;
  child.on("error", giveUp).on("close", (code, signal) => {
    clearTimeout(timer);
    if (code === 0) resolve({ stdout: read("stdout"), stderr: read("stderr") });
    else reject(signal === "SIGTERM" ? timedOut() : new CommandError(command, code, read("stderr"), read("stdout")));
  });
  return promise;

  /** Doesn't wait for the end: what the program itself started may hold its output open. */
  function giveUp(error: Error) {
    clearTimeout(timer);
    reject(error);
    stopCommand(child);
  }
}

/** Runs git in a folder and gives what it prints, without the final line end. */
export async function runGit(
  cwd: string,
  args: readonly string[],
  options: Omit<RunCommandOptions, "cwd"> = {},
): Promise<string> {
  const { stdout } = await runCommand("git", args, { timeoutMs: GIT_TIMEOUT_MS, ...options, cwd });
  return stdout.replace(/\n$/, "");
}

/** The program ran and failed. The message is what it wrote: errors first, else its output. */
export class CommandError extends Error {
  override readonly name = "CommandError";
  /** Null when a signal ended it. */
  readonly exitCode: number | null;

  constructor(command: string, exitCode: number | null, ...texts: string[]) {
    const text = texts.map((candidate) => candidate.trim()).find(Boolean);
    super(text?.slice(-MAX_ERROR_TEXT_LENGTH) ?? `${command} exited ${exitCode}`);
    this.exitCode = exitCode;
  }
}

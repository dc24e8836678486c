import { type ChildProcess, spawn } from "node:child_process";

/** Go before the arguments of every git command: a repository may name a file-system monitor that git would start. */
export const SAFE_GIT_CONFIG_OVERRIDES = ["-c", "core.fsmonitor=", "-c", "core.useBuiltinFSMonitor=false"] as const;

/** Of a failed command's output, this much of its end goes into the error. */
export const MAX_ERROR_TEXT_LENGTH = 64 * 1024;

const DEFAULT_MAX_BUFFER = 100 * 1024 * 1024;
/** A child that doesn't end when asked is killed after this time. */
const KILL_DELAY_MS = 2_000;

export interface RunCommandOptions {
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  /** Goes to standard input, which is closed in any case. */
  input?: string | Uint8Array | null;
  /** Limit for standard output and for standard error, in bytes. */
  maxBuffer?: number;
  timeoutMessage?: string | null;
  timeoutMs?: number | null;
}

export interface CommandOutput {
  stdout: string;
  stderr: string;
}

/** Runs a program without a shell. A failure's message is what the program wrote: errors first, else its output. */
export function runCommand(
  command: string,
  args: readonly string[],
  {
    cwd,
    env,
    input = null,
    maxBuffer = DEFAULT_MAX_BUFFER,
    timeoutMessage = null,
    timeoutMs = null,
  }: RunCommandOptions = {},
): Promise<CommandOutput> {
  const { promise, resolve, reject } = Promise.withResolvers<CommandOutput>();
  const child = spawn(command, command === "git" ? [...SAFE_GIT_CONFIG_OVERRIDES, ...args] : args, {
    cwd,
    env,
    windowsHide: true,
  });
  const output = { stdout: [] as Buffer[], stderr: [] as Buffer[] };
  const read = (name: keyof typeof output) => Buffer.concat(output[name]).toString("utf8");
  const timedOut = () => new Error(timeoutMessage?.trim() || `${command} timed out.`);

  for (const name of ["stdout", "stderr"] as const) {
    let size = 0;
    child[name].on("data", (chunk: Buffer) => {
      size += chunk.length;
      if (size > maxBuffer) return giveUp(new Error(`${command} wrote more than ${maxBuffer} bytes to ${name}.`));
      output[name].push(chunk);
    });
  }
  // The program may end without reading everything; its exit code tells whether that was right.
  child.stdin.on("error", () => {}).end(input ?? undefined);

  const timer =
    timeoutMs !== null && Number.isFinite(timeoutMs)
      ? setTimeout(() => giveUp(timedOut()), Math.max(0, timeoutMs))
      : undefined;
  child.on("error", reject).on("close", (code, signal) => {
    clearTimeout(timer);
    if (code === 0) return resolve({ stdout: read("stdout"), stderr: read("stderr") });
    if (signal === "SIGTERM") return reject(timedOut());
    const text = read("stderr").trim() || read("stdout").trim();
    const message = text.slice(-MAX_ERROR_TEXT_LENGTH) || `${command} exited ${code ?? signal}`;
    reject(Object.assign(new Error(message), { exitCode: code }));
  });
  return promise;

  /** Doesn't wait for the end: the child's own children may hold its output open. */
  function giveUp(error: Error) {
    clearTimeout(timer);
    reject(error);
    stopChild(child);
  }
}

/** Asks the child to end, then makes it. Nobody reads its output any more. */
export function stopChild(child: ChildProcess): void {
  for (const stream of child.stdio) stream?.destroy();
  if (child.exitCode !== null || child.signalCode !== null) return;
  child.kill();
  const timer = setTimeout(() => child.kill("SIGKILL"), KILL_DELAY_MS).unref();
  child.once("exit", () => clearTimeout(timer));
}

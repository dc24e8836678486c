import { type ChildProcess, spawn } from "node:child_process";

/** Go before the arguments of every git command: a repository may name a file-system monitor that git would start. */
export const SAFE_GIT_CONFIG_OVERRIDES = ["-c", "core.fsmonitor=", "-c", "core.useBuiltinFSMonitor=false"] as const;

const DEFAULT_MAX_BUFFER = 100 * 1024 * 1024;
/** Of what a failed program wrote, this much of the end goes into the error. */
const MAX_ERROR_TEXT_LENGTH = 64 * 1024;
/** A program that doesn't end when asked is killed after this time. */
const KILL_DELAY_MS = 2_000;
/** Tie git to another repository than that of its folder. Git's own hooks and aliases hand them on. */
const REPOSITORY_VARIABLES = [
  "GIT_ALTERNATE_OBJECT_DIRECTORIES",
  "GIT_COMMON_DIR",
  "GIT_DIR",
  "GIT_INDEX_FILE",
  "GIT_NAMESPACE",
  "GIT_OBJECT_DIRECTORY",
  "GIT_PREFIX",
  "GIT_WORK_TREE",
];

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

/** Runs a program without a shell and collects what it writes. */
export function runCommand(
  command: string,
  args: readonly string[],
  options: RunCommandOptions = {},
): Promise<CommandOutput> {
  const { cwd, env, input = null, maxBuffer = DEFAULT_MAX_BUFFER, timeoutMessage, timeoutMs = null } = options;
  const { promise, resolve, reject } = Promise.withResolvers<CommandOutput>();
  const child = startCommand(command, args, { cwd, env, input });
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

/** The environment for git: this program's own, without what would lead git to another repository. */
export function gitEnvironment(): NodeJS.ProcessEnv {
  const env = { ...process.env };
  for (const name of REPOSITORY_VARIABLES) delete env[name];
  return env;
}

/** The start that all ways of running a program share. The caller reads both outputs and waits for "error" and "close". */
export function startCommand(
  command: string,
  args: readonly string[],
  { cwd, env, input = null }: Pick<RunCommandOptions, "cwd" | "env" | "input">,
) {
  const isGit = command === "git";
  const child = spawn(command, isGit ? [...SAFE_GIT_CONFIG_OVERRIDES, ...args] : args, {
    cwd,
    env: env ?? (isGit ? gitEnvironment() : process.env),
    windowsHide: true,
  });
  // A program may end without reading everything; its exit code tells whether that was right.
  child.stdin.on("error", () => {}).end(input ?? undefined);
  return child;
}

/** Asks the program to end, then makes it. Nobody reads its output any more. */
export function stopCommand(child: ChildProcess): void {
  child.stdout?.destroy();
  child.stderr?.destroy();
  if (child.exitCode !== null || child.signalCode !== null) return;
  child.kill();
  const timer = setTimeout(() => child.kill("SIGKILL"), KILL_DELAY_MS).unref();
  child.once("exit", () => clearTimeout(timer));
}

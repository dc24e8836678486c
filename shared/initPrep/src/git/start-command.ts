import { type ChildProcess, type ChildProcessWithoutNullStreams, spawn } from "node:child_process";

/** Go before the arguments of every git command: a repository may name a file-system monitor that git would start. */
export const SAFE_GIT_CONFIG_OVERRIDES = ["-c", "core.fsmonitor=", "-c", "core.useBuiltinFSMonitor=false"] as const;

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
/** A program that doesn't end when asked is killed after this time. */
const KILL_DELAY_MS = 2_000;

export interface StartCommandOptions {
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
export function startCommand(
  command: string,
  args: readonly string[],
  { cwd, env, input = null }: StartCommandOptions,
): ChildProcessWithoutNullStreams {
  const isGit = command === "git";
  const child = spawn(command, isGit ? [...SAFE_GIT_CONFIG_OVERRIDES, ...args] : args, {
    cwd,
    env: env ?? (isGit ? gitEnvironment() : process.env),
    windowsHide: true,
  });
  // With too many files open there are no pipes, and the reason comes before the caller can listen.
  child.on("error", () => {});
  if (!child.stdin) throw new Error(`${command} can't be started: too many files are open.`);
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

/** The environment for git: this program's own, without what would lead git to another repository. */
export function gitEnvironment(): NodeJS.ProcessEnv {
  const env = { ...process.env };
  for (const name of REPOSITORY_VARIABLES) delete env[name];
  return env;
}

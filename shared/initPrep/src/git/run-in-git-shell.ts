import { rmSync, statfsSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { PRIVATE_FILE } from "@orvane/forgebay-core/private-file";
import { endInSteps, type StartProgramOptions, withAbsolutePath } from "@orvane/forgebay-core/start-program";
import { getStopSignal, throwIfStopped } from "@orvane/forgebay-core/stop-signal";
import { LONGEST_TIMER_MS, within } from "@orvane/forgebay-core/time-limit";
import { type GitShell, NOT_STARTED, useGitShell } from "./git-shell.ts";

/** Git's exit code, and the files with its output. `runInGitShell` deletes them once its `read` callback has ended. */
export interface GitRun {
  exitCode: number;
  outputPath: string;
  errorPath: string;
}

export interface GitRunOptions extends StartProgramOptions {
  timeoutMessage?: string | null;
  timeoutMs?: number | null;
  /** Restarts the time limit if git has written something meanwhile. */
  countsSilence?: boolean;
}

/** The longest wait for git's process id: the computer may be busy, or the shell may hang. */
const LONGEST_BEGIN_MS = 2_000;
/** With less free space, git may have failed because the disk is full. */
const MIN_FREE_BYTES = 1024 * 1024;

let runCount = 0;

/**
 * Runs git from a small shell that keeps running, and gives what `read` makes of the result. When a process starts a
 * program, Linux copies its page tables: that blocks the client for 10 to 40 ms, and a small shell for less than one.
 * Gives null if git has to be started in the usual way.
 */
export async function runInGitShell<Result>(
  args: readonly string[],
  { countsSilence = false, cwd, env = process.env, input, ownGroup = false, timeoutMessage, timeoutMs }: GitRunOptions,
  read: (run: GitRun) => Promise<Result> | Result,
): Promise<Result | null> {
  if (process.platform !== "linux" || !cwd) return null;
  throwIfStopped();
  let shell: GitShell;
  try {
    shell = useGitShell();
  } catch {
    return null;
  }
  const { folder, start } = shell;
  const settings = describeChanges(shell.env, withAbsolutePath(env));
  const git = [...(ownGroup ? ["setsid"] : []), "git", ...args].map(quote).join(" ");
  // Leaves git to the usual start, which can set variables that a shell can't, and explains what is wrong with a NUL.
  if (settings === null || [settings, cwd, git].some((text) => text.includes("\0"))) return null;

  const id = runCount++;
  const name = join(folder, String(id));
  const [inputPath, outputPath, errorPath] = [`${name}.in`, `${name}.out`, `${name}.err`];
  const removeFiles = () => {
    for (const path of [inputPath, outputPath, errorPath]) rmSync(path, { force: true });
  };
  try {
    writeFileSync(inputPath, input ?? "", PRIVATE_FILE);
  } catch {
    // The disk is full.
    removeFiles();
    return null;
  }
  const { begun, ended, signal } = start(id, `${settings} cd -P ${quote(cwd)} && exec ${git}`, {
    files: `<${quote(inputPath)} >${quote(outputPath)} 2>${quote(errorPath)}`,
    ownGroup,
  });
  const stopped = Promise.withResolvers<never>();
  const stop = async (reason: unknown) => {
    // Deletes the files again once git has ended: it may have written them after the failure.
    void ended.then(removeFiles);
    // This thread may end right after the failure. To stop git before that, its process id has to be known.
    await within(Promise.race([begun, ended]), LONGEST_BEGIN_MS);
    void endInSteps(signal);
    stopped.reject(reason);
  };
  const startTimer = (sizeBefore = 0): NodeJS.Timeout =>
    setTimeout(() => {
      const size = statSync(outputPath, { throwIfNoEntry: false })?.size ?? 0;
      if (countsSilence && size > sizeBefore) timer = startTimer(size);
      else void stop(new Error(timeoutMessage ?? "git timed out."));
    }, timeoutMs ?? LONGEST_TIMER_MS);
  let timer = startTimer();
  const stopSignal = getStopSignal();
  const onAbort = () => stop(stopSignal?.reason);
  stopSignal?.addEventListener("abort", onAbort);
  try {
    const exitCode = await Promise.race([ended, stopped.promise]);
    clearTimeout(timer);
    // If the disk is full, leaves git to the usual start: that works with pipes, which need no room on the disk.
    if (exitCode === NOT_STARTED || (exitCode !== 0 && isFull(folder))) return null;
    return await read({ errorPath, exitCode, outputPath });
  } finally {
    clearTimeout(timer);
    stopSignal?.removeEventListener("abort", onAbort);
    removeFiles();
  }
}

function isFull(folder: string): boolean {
  const { bavail, bsize } = statfsSync(folder);
  return bavail * bsize < MIN_FREE_BYTES;
}

/** The shell commands that turn one environment into another. Null if there is a variable that a shell can't set. */
function describeChanges(from: NodeJS.ProcessEnv, to: NodeJS.ProcessEnv): string | null {
  const names = [...new Set([...Object.keys(from), ...Object.keys(to)])].filter((name) => from[name] !== to[name]);
  if (names.some((name) => !/^[A-Za-z_]\w*$/.test(name))) return null;
  return names
    .map((name) => (to[name] === undefined ? `unset ${name};` : `export ${name}=${quote(to[name])};`))
    .join(" ");
}

function quote(text: string): string {
  return `'${text.replaceAll("'", "'\\''")}'`;
}

import { rmSync, statfsSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { PRIVATE_FILE } from "@orvane/forgebay-core/private-file";
import { endInSteps, type StartProgramOptions, withAbsolutePath } from "@orvane/forgebay-core/start-program";
import { getStopSignal, throwIfStopped } from "@orvane/forgebay-core/stop-signal";
import { LONGEST_TIMER_MS, within } from "@orvane/forgebay-core/time-limit";
import { type GitShell, NOT_STARTED, useGitShell } from "./git-shell.ts";

/** Its files are there for as long as they are read. */
export interface GitRun {
  exitCode: number;
  outputPath: string;
  errorPath: string;
}

export interface GitRunOptions extends StartProgramOptions {
  timeoutMessage?: string | null;
  timeoutMs?: number | null;
  /** Has the time begin anew whenever git has written something. */
  countsSilence?: boolean;
}

/** On a busy computer. A shell that hangs itself holds nobody up for longer. */
const LONGEST_BEGIN_MS = 2_000;
/** With less room, git may have failed for want of it. */
const MIN_FREE_BYTES = 1024 * 1024;

let runCount = 0;

/**
 * Runs git by a small shell that stays, and gives what `read` makes of it. At each start, Linux copies the page tables of
 * whoever starts a program: that holds a client up for 10 to 40 ms, and a shell for less than one. Gives null where git has to
 * be started in the usual way.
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
  // The usual start says what is wrong with them.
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
    // It may only have begun to write after the failure.
    void ended.then(removeFiles);
    // This thread may end right after the failure, and git with it only if it has a number by then.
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
    // Pipes need no disk.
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

/** Null for what a shell can't set. */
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

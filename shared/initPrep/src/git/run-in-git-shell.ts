import { spawn } from "node:child_process";
import { mkdtempSync, rmSync, statfsSync, statSync, writeFileSync } from "node:fs";
import type { Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { PRIVATE_FILE } from "@orvane/forgebay-core/private-file";
import { endInSteps, type StartProgramOptions, withAbsolutePath } from "@orvane/forgebay-core/start-program";
import { getStopSignal, throwIfStopped } from "@orvane/forgebay-core/stop-signal";
import { LONGEST_TIMER_MS, within } from "@orvane/forgebay-core/time-limit";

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

/** What a shell answers where a program or its folder is missing. */
const NOT_STARTED = 127;
/** On a busy computer. A shell that hangs itself holds nobody up for longer. */
const LONGEST_BEGIN_MS = 2_000;
/** With less room, git may have failed for want of it. */
const MIN_FREE_BYTES = 1024 * 1024;

interface Shell {
  /** The variables with which it began. */
  env: NodeJS.ProcessEnv;
  /** Holds the files of what runs. */
  folder: string;
  runCount: number;
  runs: Map<string, Run>;
  write(text: string): void;
  /** What runs still comes to its end. */
  leave(): void;
}

let shell: Shell | undefined;

/**
 * Runs git by a small shell that stays, and gives what `read` makes of it. At each start, Linux copies the page tables of
 * whoever starts a program: that holds a client up for 10 to 40 ms, and a shell for less than one. Gives null where git has to
 * be started in the usual way.
 */
export async function runInGitShell<Result>(
  args: readonly string[],
  { countsSilence = false, cwd, env = process.env, input, ownGroup, timeoutMessage, timeoutMs }: GitRunOptions,
  read: (run: GitRun) => Promise<Result> | Result,
): Promise<Result | null> {
  if (process.platform !== "linux" || !cwd) return null;
  throwIfStopped();
  try {
    shell ??= openShell();
  } catch {
    return null;
  }
  const { folder, leave, runs, write } = shell;
  const settings = describeChanges(shell.env, withAbsolutePath(env));
  const command = [...(ownGroup ? ["setsid"] : []), "git", ...args].map(quote).join(" ");
  // The usual start says what is wrong with them.
  if (settings === null || [settings, cwd, command].some((text) => text.includes("\0"))) return null;

  const id = String(shell.runCount++);
  const nameFile = (name: string) => join(folder, `${id}.${name}`);
  const [inputPath, outputPath, errorPath] = [nameFile("in"), nameFile("out"), nameFile("err")];
  const removeFiles = () => {
    for (const path of [inputPath, outputPath, errorPath]) rmSync(path, { force: true });
  };
  try {
    writeFileSync(inputPath, input ?? "", PRIVATE_FILE);
  } catch {
    // The disk is full, or the system has cleared away what lay among its temporary files for days.
    removeFiles();
    leave();
    return null;
  }
  const ended = Promise.withResolvers<number>();
  const begun = Promise.withResolvers<void>();
  const run: Run = {
    target: 0,
    begin(pid) {
      run.target = ownGroup ? -pid : pid;
      begun.resolve();
    },
    end: ended.resolve,
  };
  const stop = async (reason: unknown) => {
    run.end = () => {
      // It may only have begun to write after the failure.
      removeFiles();
      begun.resolve();
    };
    // This thread may end right after the failure, and git with it only if it has a number by then.
    await within(begun.promise, LONGEST_BEGIN_MS);
    void endInSteps((name) => {
      // What git has started may outlive it.
      if (ownGroup || runs.has(id)) signalRun(run, name);
    });
    ended.reject(reason);
  };
  const startTimer = (sizeBefore = 0): NodeJS.Timeout =>
    setTimeout(() => {
      const size = statSync(outputPath, { throwIfNoEntry: false })?.size ?? 0;
      if (countsSilence && size > sizeBefore) timer = startTimer(size);
      else void stop(new Error(timeoutMessage ?? "git timed out."));
    }, timeoutMs ?? LONGEST_TIMER_MS);
  let timer = startTimer();
  const signal = getStopSignal();
  const onAbort = () => stop(signal?.reason);
  signal?.addEventListener("abort", onAbort);
  try {
    runs.set(id, run);
    const files = `<${quote(inputPath)} >${quote(outputPath)} 2>${quote(errorPath)}`;
    // There may be no room for one more process: then the first trap tells. `jobs` lets go of those that have ended: small
    // shells keep them until somebody asks.
    write(`{
      trap "echo ${id} end ${NOT_STARTED}" EXIT
      (${settings} cd -P ${quote(cwd)} && exec ${command} || exit ${NOT_STARTED}) ${files} &
      echo "${id} pid $!"; wait $!; trap "echo ${id} end $?" EXIT
    } & jobs >/dev/null\n`);
    const exitCode = await ended.promise;
    clearTimeout(timer);
    // Pipes need no disk.
    if (exitCode === NOT_STARTED || (exitCode !== 0 && isFull(folder))) return null;
    return await read({ errorPath, exitCode, outputPath });
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", onAbort);
    removeFiles();
  }
}

interface Run {
  /** Where its signals go; 0 until it has begun. */
  target: number;
  begin(pid: number): void;
  end(exitCode: number): void;
}

function openShell(): Shell {
  const env = withAbsolutePath(process.env);
  const folder = mkdtempSync(join(tmpdir(), "git-shell-"));
  const runs = new Map<string, Run>();
  const child = spawn("/bin/sh", ["-s", folder], { cwd: "/", env, stdio: ["pipe", "pipe", "ignore"] });
  const write = (text: string) => void child.stdin?.write(text);
  const leave = () => {
    if (shell === opened) shell = undefined;
    child.stdin?.end();
  };
  const endRuns = () => {
    for (const run of runs.values()) signalRun(run, "SIGTERM");
  };
  process.once("exit", endRuns);
  const close = () => {
    process.removeListener("exit", endRuns);
    leave();
    rmSync(folder, { recursive: true, force: true });
    for (const { end } of runs.values()) end(NOT_STARTED);
  };
  child.on("error", close).on("exit", leave).on("close", close).unref();
  // With too many files open there are no pipes.
  if (child.stdin) {
    createInterface({ input: child.stdout }).on("line", (line) => {
      const [id = "", event, value] = line.split(" ");
      const run = runs.get(id);
      if (event === "pid") run?.begin(Number(value));
      if (event !== "end") return;
      runs.delete(id);
      run?.end(Number(value));
    });
    // It ends with this process, and doesn't hold up its end.
    for (const stream of [child.stdin, child.stdout]) (stream.on("error", () => {}) as Socket).unref();
  }
  // However this process ends, it leaves nothing behind. Ctrl+C reaches both of them.
  write(`trap 'wait; rm -rf "$1"' EXIT; trap : HUP INT\n`);
  const opened: Shell = { env, folder, leave, runCount: 0, runs, write };
  return opened;
}

function signalRun({ target }: Run, name: NodeJS.Signals): void {
  try {
    if (target !== 0) process.kill(target, name);
  } catch {
    // It has ended.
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

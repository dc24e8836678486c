import { type ChildProcess, type ChildProcessByStdio, spawn } from "node:child_process";
import type { Readable } from "node:stream";
import { endInSteps } from "@orvane/forgebay-core/start-program";
import { logLine } from "../log-line.ts";

export interface ProcessGroup {
  child: ChildProcessByStdio<null, Readable, Readable | null>;
  /**
   * Resolves when the program has ended and its outputs are closed, or two seconds after its end if background
   * processes keep them open. Rejects when it can't be started.
   */
  ended: Promise<ProgramEnd>;
  /** Sends SIGTERM to every process of the group, and SIGKILL two seconds later. */
  end(): void;
  kill(): void;
  /** Lets what is left of the group outlive the client. */
  release(): void;
}

export interface ProgramEnd {
  exitCode: number | null;
  signal: NodeJS.Signals | null;
}

export interface ProcessGroupOptions {
  cwd: string;
  env: NodeJS.ProcessEnv;
  log(message: string): void;
  stderr?: "ignore" | "pipe";
}

const PIPE_DRAIN_MS = 2_000;

/**
 * Runs in a keeper process: reads the group's id, then waits until the client ends or is killed, which closes the
 * script's input. Then it ends the group, which nobody could see or stop any more.
 */
const KEEPER_SCRIPT = 'read -r group || exit; read -r _; kill -s TERM -- "-$group"; sleep 2; kill -s KILL -- "-$group"';

/**
 * Starts a program in a process group, so that it can be ended with everything that it starts. The group has no
 * terminal and no input, so that its programs don't wait for somebody to type.
 */
export function startProcessGroup(
  program: string,
  args: readonly string[],
  { cwd, env, log, stderr = "pipe" }: ProcessGroupOptions,
): ProcessGroup {
  // Started before the program, which would go on without a keeper if the client were killed in between.
  const keeper = startKeeper();
  let child: ChildProcess;
  try {
    child = spawn(program, args, { cwd, detached: true, env, stdio: ["ignore", "pipe", stderr] });
  } catch (error) {
    keeper.kill("SIGKILL");
    throw error;
  }
  if (child.pid === undefined) keeper.kill("SIGKILL");
  else keeper.stdin?.write(`${child.pid}\n`);
  const ended = waitForEnd(child);
  let ending: Promise<unknown> | null = null;

  return {
    child: child as ProcessGroup["child"],
    ended,
    end() {
      ending ??= endInSteps(send).then(letKeeperGo);
    },
    kill() {
      send("SIGKILL");
      letKeeperGo();
    },
    release() {
      if (!ending) letKeeperGo();
    },
  };

  function letKeeperGo(): void {
    keeper.kill("SIGKILL");
  }

  function send(signal: NodeJS.Signals): void {
    if (child.pid === undefined) return;
    try {
      process.kill(-child.pid, signal);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ESRCH") return;
      log(logLine("desktop_computer_access_kill_failed", { signal, error }));
    }
  }
}

async function waitForEnd(child: ChildProcess): Promise<ProgramEnd> {
  const { promise, reject, resolve } = Promise.withResolvers<ProgramEnd>();
  let drainTimer: NodeJS.Timeout | undefined;
  child
    .on("error", reject)
    .on("exit", (exitCode, signal) => {
      drainTimer = setTimeout(resolve, PIPE_DRAIN_MS, { exitCode, signal });
    })
    .on("close", (exitCode, signal) => resolve({ exitCode, signal }));
  try {
    return await promise;
  } finally {
    clearTimeout(drainTimer);
  }
}

function startKeeper(): ChildProcess {
  const keeper = spawn("/bin/sh", ["-c", KEEPER_SCRIPT], {
    cwd: "/",
    detached: true,
    env: { PATH: "/usr/bin:/bin" },
    stdio: ["pipe", "ignore", "ignore"],
  });
  keeper.on("error", () => {});
  keeper.stdin?.on("error", () => {});
  keeper.unref();
  return keeper;
}

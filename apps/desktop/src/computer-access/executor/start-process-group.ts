import { type ChildProcess, type ChildProcessByStdio, spawn } from "node:child_process";
import type { Readable } from "node:stream";
import { endInSteps } from "@orvane/forgebay-core/start-program";
import { logLine } from "../log-line.ts";

export interface ProcessGroup {
  child: ChildProcessByStdio<null, Readable, Readable | null>;
  /**
   * Resolves when the program has ended and its outputs are closed, or two seconds later when others hold them open.
   * Rejects when it can't be started.
   */
  ended: Promise<ProgramEnd>;
  /** Asks every process of the group to end, and makes those that are still there after two seconds. */
  end(): void;
  kill(): void;
  /** What is left of the group may outlive the client. */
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
 * Hears which group it keeps, then waits for the end of its input, which comes with the client's, however that ends. From
 * then on nobody could see or stop what the group does.
 */
const KEEPER_SCRIPT = 'read -r group || exit; read -r _; kill -s TERM -- "-$group"; sleep 2; kill -s KILL -- "-$group"';

/**
 * Starts a program that can be ended with everything that it starts itself. It has no terminal, so that nothing waits at
 * one.
 */
export function startProcessGroup(
  program: string,
  args: readonly string[],
  { cwd, env, log, stderr = "pipe" }: ProcessGroupOptions,
): ProcessGroup {
  // First, so that a client that is killed meanwhile leaves nothing behind.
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

import { stat } from "node:fs/promises";
import { homedir, userInfo } from "node:os";
import { withTimeout } from "@orvane/forgebay-core/time-limit";
import type { PlatformPowerSaveBlocker } from "../../platform/system.ts";
import type { RunRequest } from "../computer-access-request.ts";
import { logLine } from "../log-line.ts";
import type { RunOutcome } from "./computer-access-run.ts";
import { createLoginEnvironment } from "./create-login-environment.ts";
import { resolveCommandFolder } from "./resolve-command-folder.ts";
import { runShellCommand } from "./run-shell-command.ts";

export interface ExecutorDeps {
  baseEnvironment?: NodeJS.ProcessEnv;
  home?: string;
  log(message: string): void;
  powerSaveBlocker: PlatformPowerSaveBlocker;
  shell?: string;
}

export interface CommandRun {
  /** Never rejects. */
  done: Promise<RunOutcome>;
  stop(): void;
}

export type ComputerAccessExecutor = ReturnType<typeof createComputerAccessExecutor>;

type Command = Pick<RunRequest["payload"], "command" | "cwd" | "timeoutMs">;

const FOLDER_TIMEOUT_MS = 10_000;

/** Runs what the person has allowed, as their own terminal would. */
export function createComputerAccessExecutor({
  baseEnvironment = process.env,
  home = homedir(),
  log,
  powerSaveBlocker,
  shell = readLoginShell(),
}: ExecutorDeps) {
  const environment = createLoginEnvironment({ baseEnvironment, home, log, shell });
  return {
    run(command: Command): CommandRun {
      const stop = new AbortController();
      return { done: run(command, stop.signal), stop: () => stop.abort() };
    },
  };

  async function run({ command, cwd: givenFolder, timeoutMs }: Command, signal: AbortSignal): Promise<RunOutcome> {
    const startedAt = performance.now();
    const cwd = resolveCommandFolder(givenFolder, home);
    if (!(await isFolder(cwd))) {
      const stderr = `cd: ${cwd}: No such file or directory\n`;
      const nothing = { signal: null, stdout: "", truncated: false, outputBytes: 0, fullOutput: null };
      return finish("completed", { ...nothing, exitCode: 1, stderr });
    }
    const env = await environment.resolve(signal);
    if (signal.aborted) return { outcome: "stopped", fullOutput: null, result: null };

    const blocker = powerSaveBlocker.start("prevent-app-suspension");
    try {
      const end = await runShellCommand({ command, cwd, env, log, shell, signal, timeoutMs });
      return finish(signal.aborted ? "stopped" : "completed", end);
    } catch (error) {
      // Logs only the code: the error's message can quote the command.
      log(logLine("desktop_computer_access_spawn_failed", { error: (error as NodeJS.ErrnoException).code }));
      return { outcome: "failed", failureReason: "spawn_failed", fullOutput: null, result: null };
    } finally {
      powerSaveBlocker.stop(blocker);
    }

    function finish(
      outcome: "completed" | "stopped",
      { exitCode, fullOutput, outputBytes, signal, stderr, stdout, truncated }: CommandEnd,
    ): RunOutcome {
      const durationMs = Math.round(performance.now() - startedAt);
      const output = { stdout, stderr, truncated, outputBytes, outputStorageId: null };
      return { outcome, fullOutput, result: { kind: "run", exitCode, signal, ...output, durationMs } };
    }
  }
}

type CommandEnd = Awaited<ReturnType<typeof runShellCommand>>;

export function readLoginShell(): string {
  try {
    return userInfo().shell || "/bin/zsh";
  } catch {
    // The user has no entry in the system's user database.
    return "/bin/zsh";
  }
}

async function isFolder(path: string): Promise<boolean> {
  try {
    // A disconnected network drive may never answer.
    return (await withTimeout(stat(path), FOLDER_TIMEOUT_MS, "")).isDirectory();
  } catch {
    return false;
  }
}

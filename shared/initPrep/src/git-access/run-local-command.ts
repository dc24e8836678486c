import type { ProgramResult } from "@orvane/forgebay-core/run-program";
import { runToItsEnd } from "../git/run-command.ts";
import { gitEnvironment } from "../git/start-command.ts";

const TIMEOUT_MS = 60_000;

export interface LocalCommandResult extends ProgramResult {
  exitCode: number;
}

/** Runs a program and returns its exit code and output, even if it fails. `env` overrides the client's variables. */
export async function runLocalCommand(
  cwd: string,
  command: string,
  args: readonly string[],
  env?: NodeJS.ProcessEnv,
): Promise<LocalCommandResult> {
  const fullEnv = { ...process.env, ...env };
  const options = { cwd, env: command === "git" ? gitEnvironment(fullEnv) : fullEnv, timeoutMs: TIMEOUT_MS };
  const { exitCode, ...output } = await runToItsEnd(command, args, options);
  return { exitCode: exitCode ?? 1, ...output };
}

export function isMissingCommandError(error: unknown): boolean {
  return error instanceof Error && "code" in error && error.code === "ENOENT";
}

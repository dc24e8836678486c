import {
  buildManagedCodexCommand,
  type ManagedCodexNodeCommandOptions,
} from "../../managed-codex/build-managed-codex-command.ts";
import {
  type CapturedCommandResult,
  type RunCommandCapturedOptions,
  runCommandCaptured,
} from "../../managed-codex/run-command-captured.ts";

/** The installed CLI with the sign-in that it works on, `CODEX_HOME` of `env`. */
export interface ManagedCodexCli extends ManagedCodexNodeCommandOptions {
  entryPath: string;
  env: NodeJS.ProcessEnv;
  signal: AbortSignal;
}

export function runManagedCodex(
  { signal, ...cli }: ManagedCodexCli,
  args: readonly string[],
  options: Omit<RunCommandCapturedOptions, "env" | "signal"> = {},
): Promise<CapturedCommandResult> {
  const command = buildManagedCodexCommand({ ...cli, args });
  const nodeArgs = [`--import=data:text/javascript,${encodeURIComponent(END_WITH_CLIENT)}`, ...command.args];
  return runCommandCaptured(command.command, nodeArgs, { ...options, env: command.env, signal });
}

/** A client that is killed can't end the CLI, which would wait on for somebody to enter its code. Windows keeps the id. */
const END_WITH_CLIENT = `setInterval(() => process.ppid === ${process.pid} || process.kill(0, "SIGTERM"), 500).unref()`;

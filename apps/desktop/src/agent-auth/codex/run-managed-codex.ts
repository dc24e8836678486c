import { endWithParent } from "@orvane/forgebay-core/end-with-parent";
import {
  buildManagedCodexCommand,
  type ManagedCodexNodeCommandOptions,
} from "../../managed-codex/build-managed-codex-command.ts";
import {
  type CapturedCommandResult,
  type RunCommandCapturedOptions,
  runCommandCaptured,
} from "../../managed-codex/run-command-captured.ts";

/** The installed CLI. It works on the sign-in in the `CODEX_HOME` of `env`. */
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
  // `endWithParent` ends the CLI if the client is killed: it would go on waiting for somebody to enter its code.
  return runCommandCaptured(command.command, [...endWithParent(), ...command.args], {
    ...options,
    env: command.env,
    signal,
  });
}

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
  // Without its client, it would wait on for somebody to enter its code.
  return runCommandCaptured(command.command, [...endWithParent(), ...command.args], {
    ...options,
    env: command.env,
    signal,
  });
}

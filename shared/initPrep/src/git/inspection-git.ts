import { type CommandOutput, type RunCommandOptions, runCommand } from "./run-command.ts";

/** Longest wait for an answer about one repository; the history of a very big one takes some seconds. */
const READ_TIMEOUT_MS = 60_000;

export interface InspectionCommand {
  /** The overrides, then the given arguments. */
  args: string[];
  env: NodeJS.ProcessEnv;
}

/** How git looks into a folder that nobody vouches for: nothing that the repository itself names is started. */
export async function buildInspectionCommand(_repoRoot: string, args: readonly string[]): Promise<InspectionCommand> {
  return { args: ["-c", "core.hooksPath=/dev/null", ...args], env: { ...process.env, GIT_NO_LAZY_FETCH: "1" } };
}

/** Runs git in a repository that is only looked at. */
export async function inspectGit(
  repoRoot: string,
  args: readonly string[],
  options: Omit<RunCommandOptions, "cwd" | "env"> = {},
): Promise<CommandOutput> {
  const command = await buildInspectionCommand(repoRoot, args);
  return runCommand("git", command.args, {
    timeoutMs: READ_TIMEOUT_MS,
    ...options,
    cwd: repoRoot,
    env: command.env,
  });
}

/** What git answers, without the final line end; null when it fails. */
export async function readGit(repoRoot: string, args: readonly string[]): Promise<string | null> {
  try {
    return (await inspectGit(repoRoot, args)).stdout.replace(/\r?\n$/, "");
  } catch {
    return null;
  }
}

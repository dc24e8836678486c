import { overrideRepositoryPrograms } from "./override-repository-programs.ts";
import { type CommandOutput, gitEnvironment, type RunCommandOptions, runCommand } from "./run-command.ts";

/** Longest wait for one answer: the history of a very big repository takes many seconds. */
const TIMEOUT_MS = 30_000;
const MAX_ANSWER_BYTES = 16 * 1024 * 1024;

/** In a partial clone git fetches what is missing, by a program that the repository may name. */
const OFFLINE = {
  GIT_NO_LAZY_FETCH: "1",
  // Older versions know only this way.
  GIT_ALLOW_PROTOCOL: "none",
};

/** Compare no file with what git holds, so no filter has a part in them. Each with an option that it needs for that. */
const CONTENT_FREE_COMMANDS: Readonly<Record<string, string | null>> = {
  config: null,
  diff: "--cached",
  "ls-files": "--others",
  "rev-list": null,
  "rev-parse": null,
  "symbolic-ref": null,
  worktree: null,
};

export interface InspectionCommand {
  args: string[];
  env: NodeJS.ProcessEnv;
}

/**
 * How git looks into a folder that nobody vouches for: no program that the repository itself names is started.
 * Commands that ask for the path of the hooks mustn't go this way.
 */
export async function buildInspectionCommand(repoRoot: string, args: readonly string[]): Promise<InspectionCommand> {
  const overrides = isContentFree(args) ? [] : await overrideRepositoryPrograms(repoRoot);
  return { args: ["-c", "core.hooksPath=/dev/null", ...overrides, ...args], env: { ...gitEnvironment(), ...OFFLINE } };
}

/** Runs git in a repository that is only looked at. */
export async function inspectGit(
  repoRoot: string,
  args: readonly string[],
  options: Pick<RunCommandOptions, "input" | "maxBuffer" | "timeoutMs"> = {},
): Promise<CommandOutput> {
  const command = await buildInspectionCommand(repoRoot, args);
  const limits = { maxBuffer: MAX_ANSWER_BYTES, timeoutMs: TIMEOUT_MS };
  return runCommand("git", command.args, { ...limits, ...options, cwd: repoRoot, env: command.env });
}

/** What git answers, without the final line end; null when it fails or has nothing to say. */
export async function readGit(repoRoot: string, args: readonly string[]): Promise<string | null> {
  try {
    const { stdout } = await inspectGit(repoRoot, args);
    return stdout.replace(/\r?\n$/, "") || null;
  } catch {
    return null;
  }
}

function isContentFree([command = "", ...options]: readonly string[]): boolean {
  const needed = Object.hasOwn(CONTENT_FREE_COMMANDS, command) ? CONTENT_FREE_COMMANDS[command] : undefined;
  return needed === null || (needed !== undefined && options.includes(needed));
}

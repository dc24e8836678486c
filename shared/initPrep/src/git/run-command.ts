import { readFileSync, statSync } from "node:fs";
import { type ProgramResult, type RunProgramOptions, runProgram } from "@orvane/forgebay-core/run-program";
import { type GitRun, runInGitShell } from "./run-in-git-shell.ts";
import { prepareCommand } from "./start-command.ts";

/** How much of the end of a failed program's output goes into the error. */
const MAX_ERROR_TEXT_LENGTH = 64 * 1024;
/** Longest wait for git's answer: the history of a very big repository takes many seconds. */
const GIT_TIMEOUT_MS = 30_000;
/** For lists of all files or objects of a big repository. */
export const MAX_LIST_BYTES = 500 * 1024 ** 2;

export type RunCommandOptions = RunProgramOptions;

export interface CommandOutput {
  stdout: string;
  stderr: string;
}

/** Runs a program and returns what it has written. Throws a `CommandError` if the program fails. */
export async function runCommand(
  command: string,
  args: readonly string[],
  options: RunCommandOptions = {},
): Promise<CommandOutput> {
  const { exitCode, stdout, stderr } = await runToItsEnd(command, args, options);
  if (exitCode !== 0) throw new CommandError(command, exitCode, stderr, stdout);
  return { stdout, stderr };
}

/** Like `runCommand`, but returns the exit code instead of throwing if the program fails. */
export async function runToItsEnd(
  command: string,
  args: readonly string[],
  options: RunCommandOptions,
): Promise<ProgramResult> {
  const [allArgs, allOptions] = prepareCommand(command, args, options);
  const run = command === "git" ? await runInGitShell(allArgs, allOptions, (run) => collect(run, options)) : null;
  return run ?? (await runProgram(command, allArgs, allOptions));
}

function collect({ errorPath, exitCode, outputPath }: GitRun, { maxBuffer }: RunCommandOptions) {
  if (maxBuffer && statSync(outputPath).size > maxBuffer) throw new Error(`git wrote more than ${maxBuffer} bytes.`);
  return { exitCode, stdout: readFileSync(outputPath, "utf8"), stderr: readFileSync(errorPath, "utf8") };
}

/** Runs git in a folder and gives what it prints, without the final line end. */
export async function runGit(
  cwd: string,
  args: readonly string[],
  options: Omit<RunCommandOptions, "cwd"> = {},
): Promise<string> {
  const { stdout } = await runCommand("git", args, { timeoutMs: GIT_TIMEOUT_MS, ...options, cwd });
  return stdout.replace(/\n$/, "");
}

/** The program ran and failed. The message is what it wrote: errors first, else its output. */
export class CommandError extends Error {
  override readonly name = "CommandError";
  /** Null if a signal ended the program. Git that `runInGitShell` started has 128 plus the signal's number instead. */
  readonly exitCode: number | null;

  constructor(command: string, exitCode: number | null, ...texts: string[]) {
    const text = texts.map((candidate) => candidate.trim()).find(Boolean);
    super(text?.slice(-MAX_ERROR_TEXT_LENGTH) ?? `${command} exited ${exitCode}`);
    this.exitCode = exitCode;
  }
}

/** For `catch`: returns null if the program ended with this exit code, and throws other errors again. */
export function ignoreExit(exitCode: number): (error: unknown) => null {
  return (error) => {
    if (error instanceof CommandError && error.exitCode === exitCode) return null;
    throw error;
  };
}

import type { ChildProcessWithoutNullStreams } from "node:child_process";
import { type StartProgramOptions, startProgram } from "@orvane/forgebay-core/start-program";

/** Arguments for the start of every git command: a repository may name a file-system monitor that git would run. */
export const SAFE_GIT_CONFIG_OVERRIDES = ["-c", "core.fsmonitor=", "-c", "core.useBuiltinFSMonitor=false"] as const;

/** Variables that make git use another repository than its folder's. Git's own hooks and aliases pass them on. */
const REPOSITORY_VARIABLES = [
  "GIT_ALTERNATE_OBJECT_DIRECTORIES",
  "GIT_COMMON_DIR",
  "GIT_DIR",
  "GIT_INDEX_FILE",
  "GIT_NAMESPACE",
  "GIT_OBJECT_DIRECTORY",
  "GIT_PREFIX",
  "GIT_WORK_TREE",
];

/** Variables for a git command that only reads. They override those of `gitEnvironment`. */
export const INSPECTION_ENVIRONMENT = {
  // Keeps git from fetching what a partial clone lacks, by a program that the repository may name.
  GIT_NO_LAZY_FETCH: "1",
  // Does the same for older versions of git, which don't know the variable above.
  GIT_ALLOW_PROTOCOL: "none",
  // Keeps git from updating the indexes of submodules.
  GIT_OPTIONAL_LOCKS: "0",
};

/** Starts a program without a shell. The caller reads both outputs and waits for "error" and "close". */
export function startCommand(
  command: string,
  args: readonly string[],
  options: StartProgramOptions,
): ChildProcessWithoutNullStreams {
  return startProgram(command, ...prepareCommand(command, args, options));
}

/** The arguments and options to start a program with. Git gets safe settings and, by default, `gitEnvironment()`. */
export function prepareCommand<Options extends StartProgramOptions>(
  command: string,
  args: readonly string[],
  options: Options,
): [args: readonly string[], options: Options] {
  if (command !== "git") return [args, options];
  return [[...SAFE_GIT_CONFIG_OVERRIDES, ...args], { ...options, env: options.env ?? gitEnvironment() }];
}

/** Copies an environment, by default this process's, without the variables that lead git to another repository. */
export function gitEnvironment(from: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  const env = { ...from };
  for (const name of REPOSITORY_VARIABLES) delete env[name];
  return env;
}

import type { ChildProcessWithoutNullStreams } from "node:child_process";
import { type StartProgramOptions, startProgram } from "@orvane/forgebay-core/start-program";

/** Go before the arguments of every git command: a repository may name a file-system monitor that git would start. */
export const SAFE_GIT_CONFIG_OVERRIDES = ["-c", "core.fsmonitor=", "-c", "core.useBuiltinFSMonitor=false"] as const;

/** Tie git to another repository than that of its folder. Git's own hooks and aliases hand them on. */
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

/** For git that only looks, laid over its own. */
export const INSPECTION_ENVIRONMENT = {
  // In a partial clone git fetches what is missing, by a program that the repository may name.
  GIT_NO_LAZY_FETCH: "1",
  // Older versions know only this way to keep them from it.
  GIT_ALLOW_PROTOCOL: "none",
  // Submodules too are only read.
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

/** The arguments and options with which a program starts: git gets its overrides, and an environment of its own. */
export function prepareCommand<Options extends StartProgramOptions>(
  command: string,
  args: readonly string[],
  options: Options,
): [args: readonly string[], options: Options] {
  if (command !== "git") return [args, options];
  return [[...SAFE_GIT_CONFIG_OVERRIDES, ...args], { ...options, env: options.env ?? gitEnvironment() }];
}

/** An environment for git, by default this program's own, without what would lead git to another repository. */
export function gitEnvironment(from: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  const env = { ...from };
  for (const name of REPOSITORY_VARIABLES) delete env[name];
  return env;
}

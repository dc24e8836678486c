import { copyFile, mkdtemp, rm, stat, utimes } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import { isFile } from "./is-file.ts";
import { locateGitDir } from "./locate-git-dir.ts";
import { overrideRepositoryPrograms } from "./override-repository-programs.ts";
import { ignoreExit, type RunCommandOptions, runGit } from "./run-command.ts";
import { gitEnvironment, INSPECTION_ENVIRONMENT, SAFE_GIT_CONFIG_OVERRIDES } from "./start-command.ts";

const MAX_ANSWER_BYTES = 16 * 1024 * 1024;

/** Commands, with the option that they need for it, that compare no file with what git holds. */
const CONTENT_FREE_COMMANDS = [
  ["check-ignore"],
  ["config"],
  ["diff-tree", "--name-status"],
  ["diff-tree", "--no-ext-diff", "--no-textconv"],
  ["diff-tree", "--raw"],
  ["ls-files", "--cached"],
  ["ls-files", "--others"],
  ["ls-tree"],
  ["rev-list"],
  ["rev-parse"],
  ["stash", "list"],
  ["symbolic-ref"],
  ["worktree"],
];

/**
 * Looks into a folder that nobody vouches for: `run` starts git with these arguments and this environment. No program
 * that the repository itself names is started, and nothing is written. Git then knows no hooks, nor where they lie.
 */
export async function withInspectionGit<Result>(
  repoRoot: string,
  args: readonly string[],
  run: (args: string[], env: NodeJS.ProcessEnv) => Promise<Result>,
): Promise<Result> {
  const env = { ...gitEnvironment(), ...INSPECTION_ENVIRONMENT };
  const withoutHooks = ["-c", "core.hooksPath=/dev/null"];
  if (isContentFree(args)) return run([...withoutHooks, ...args], env);

  const folder = await mkdtemp(join(tmpdir(), "git-index-"));
  try {
    // Git would keep the index locked for a while, and note in it what it found.
    const index = join(folder, "index");
    const { gitDir } = locateGitDir(repoRoot);
    const [overrides] = await Promise.all([overrideRepositoryPrograms(repoRoot), copyIndex(gitDir, index)]);
    const safeArgs = [...withoutHooks, ...overrides];
    // Where it found no repository, git would go on to the folders above, of whose programs nothing is known.
    const safeEnv = { ...env, GIT_DIR: gitDir, GIT_INDEX_FILE: index };
    await passOverEncryptedFiles(repoRoot, safeArgs, safeEnv);
    return await run([...safeArgs, ...args], safeEnv);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Runs git in a folder that is only looked at, and gives what it prints, without the final line end. */
export function inspectGit(
  repoRoot: string,
  args: readonly string[],
  options: Omit<RunCommandOptions, "cwd" | "env"> = {},
): Promise<string> {
  return withInspectionGit(repoRoot, args, (safeArgs, env) =>
    runGit(repoRoot, safeArgs, { maxBuffer: MAX_ANSWER_BYTES, ...options, env }),
  );
}

/** What git answers; null when it has nothing to say. */
export async function readGit(repoRoot: string, args: readonly string[]): Promise<string | null> {
  return (await inspectGit(repoRoot, args).catch(ignoreExit(1))) || null;
}

/**
 * An environment for a program that runs git by itself in such a folder, which needn't be a repository. Where git can't be
 * kept from the folder's programs, it finds no repository.
 */
export async function buildInspectionEnvironment(folder: string, from: NodeJS.ProcessEnv): Promise<NodeJS.ProcessEnv> {
  const env = { ...gitEnvironment(from), ...INSPECTION_ENVIRONMENT };
  if (!(await exists(join(folder, ".git")))) return env;
  const overrides = await overrideRepositoryPrograms(folder).catch(() => null);
  if (!overrides) return { ...env, GIT_DIR: "/dev/null" };
  const settings = [...SAFE_GIT_CONFIG_OVERRIDES, ...overrides].filter((argument) => argument !== "-c");
  const quoted = settings.map((setting) => `'${setting.replaceAll("'", "'\\''")}'`);
  return { ...env, GIT_CONFIG_PARAMETERS: [from.GIT_CONFIG_PARAMETERS, ...quoted].filter(Boolean).join(" ") };
}

function isContentFree(args: readonly string[]): boolean {
  return CONTENT_FREE_COMMANDS.some(
    ([name, ...options]) => name === args[0] && options.every((option) => args.includes(option)),
  );
}

/**
 * Files that git-crypt and its like keep encrypted in git: without the program, their plain text would pass for a change, and
 * travel as one. `safeArgs` turn the program off, and `env` names an index that may be changed.
 */
export async function passOverEncryptedFiles(
  repoRoot: string,
  safeArgs: readonly string[],
  env: NodeJS.ProcessEnv,
): Promise<void> {
  const filters = safeArgs.flatMap((arg) => /^filter\.([\w-]*crypt[\w-]*)\.clean=$/i.exec(arg)?.[1] ?? []);
  if (filters.length === 0) return;
  const pathspecs = filters.map((filter) => `:(top,attr:filter=${filter})`);
  const input = await runGit(repoRoot, ["ls-files", "-z", "--", ...pathspecs], { env, maxBuffer: MAX_ANSWER_BYTES });
  // A split index would be written to the repository.
  const update = ["-c", "core.splitIndex=false", "update-index", "--assume-unchanged", "-z", "--stdin"];
  await runGit(repoRoot, [...safeArgs, ...update], { env, input });
}

async function copyIndex(gitDir: string, copy: string): Promise<void> {
  const index = join(gitDir, "index");
  // A new repository has none.
  if (!isFile(index)) return;
  const { mtimeMs } = await stat(index);
  await copyFile(index, copy);
  // Git looks again into files that aren't older than the index: they may have changed right after it was written.
  const time = new Date(Math.floor(mtimeMs) - 1);
  await utimes(copy, time, time);
}

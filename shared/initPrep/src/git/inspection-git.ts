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

/** Commands that, with these options, don't compare files with what git has stored. */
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
 * Looks into a folder that may come from anybody: `run` has to start git with the arguments and the environment that it
 * gets. Then git starts no program that the repository itself names, and writes nothing. It also runs no hooks, and
 * can't tell where they lie.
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
    // Git gets a copy of the index: it would lock the original for a while, and write to it.
    const index = join(folder, "index");
    const { gitDir } = locateGitDir(repoRoot);
    const [overrides] = await Promise.all([overrideRepositoryPrograms(repoRoot), copyIndex(gitDir, index)]);
    const safeArgs = [...withoutHooks, ...overrides];
    // Without GIT_DIR, if git found no repository here, it would go on to the folders above, whose programs aren't
    // turned off.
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

/** What git prints; null if it prints nothing or exits with 1. */
export async function readGit(repoRoot: string, args: readonly string[]): Promise<string | null> {
  return (await inspectGit(repoRoot, args).catch(ignoreExit(1))) || null;
}

/**
 * Builds the environment for a program that runs git by itself in a folder that may come from anybody, and needn't be a
 * repository. If the programs that the folder names can't be turned off, git finds no repository there.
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
 * Makes git ignore changes to files that git-crypt and its like encrypt. `safeArgs` turn these programs off, so git
 * would take a file's plain text for a change, and it would travel. `env` has to name an index that may be changed.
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
  // A new repository has no index.
  if (!isFile(index)) return;
  const { mtimeMs } = await stat(index);
  await copyFile(index, copy);
  // The copy must not be newer than the original: git looks again into files that aren't older than the index, as they
  // may have changed right after it was written.
  const time = new Date(Math.floor(mtimeMs) - 1);
  await utimes(copy, time, time);
}

import { mkdtemp, rm } from "node:fs/promises";
import { join, relative } from "node:path";
import { passOverEncryptedFiles, withInspectionGit } from "../git/inspection-git.ts";
import { runGit } from "../git/run-command.ts";
import { isInFolder } from "../plan/setup-artifact-source.ts";
import { expectCheckedOutFiles } from "./expect-checked-out-files.ts";
import type { LeftOutFiles } from "./find-left-out-files.ts";
import { inspectIndex } from "./inspect-index.ts";

/** Large files take git minutes. */
const TIMEOUT_MS = 60 * 60_000;

/** Hold against what people set for their own reading, which no machine could apply. */
const READABLE_BY_MACHINES = [
  "--binary",
  "--no-color",
  "--no-ext-diff",
  "--no-textconv",
  "--src-prefix=a/",
  "--dst-prefix=b/",
  "--unified=3",
  "--submodule=short",
  // A submodule's own changes have no place in a patch.
  "--ignore-submodules=dirty",
];

/** Writes what is staged on top of a commit, and what has changed since. Null stands for no commit. */
export async function writePatches({
  dirtyRoot,
  headCommit,
  leftOut,
  mayConvertFiles,
  onTrackedPath,
  repoRoot,
}: {
  dirtyRoot: string;
  headCommit: string | null;
  leftOut: LeftOutFiles;
  mayConvertFiles: boolean;
  /** Gets the paths that are tracked where the patches begin. */
  onTrackedPath(path: string): void;
  repoRoot: string;
}): Promise<void> {
  // Both see one index, or what is staged in between would be in neither.
  await withInspectionGit(repoRoot, [], async (safeArgs, env) => {
    const { attributeFiles, updates } = await inspectIndex({ env, onPath: onTrackedPath, repoRoot, safeArgs });
    for (const { args, input } of updates) {
      // A split index would be written to the repository.
      await runGit(repoRoot, [...safeArgs, "-c", "core.splitIndex=false", ...args], {
        env,
        input,
        timeoutMs: TIMEOUT_MS,
      });
    }
    // Some may have been among the hidden ones.
    await passOverEncryptedFiles(repoRoot, safeArgs, env);
    const staged = ["--cached", ...(headCommit ? [headCommit] : [])];
    const leftOutPaths = await listLeftOutChanges({ env, leftOut, repoRoot, safeArgs, staged });
    const others =
      leftOutPaths.length > 0 ? ["--", ...leftOutPaths.map((path) => `:(top,exclude,literal)${path}`)] : [];
    const diff = [...safeArgs, "diff", ...READABLE_BY_MACHINES];
    const write = (name: string, diffEnv: NodeJS.ProcessEnv, ...options: string[]) =>
      runGit(repoRoot, [...diff, `--output=${join(dirtyRoot, name)}`, ...options, ...others], {
        env: { ...diffEnv, GIT_DIFF_OPTS: undefined },
        timeoutMs: TIMEOUT_MS,
      });
    await write("staged.patch", env, ...staged);
    // Tracked attributes hold on the machine also where somebody has just taken them out of their file here.
    if (!mayConvertFiles && attributeFiles.length === 0) return write("unstaged.patch", env);
    // With the bundle, it goes also when the client is killed.
    const folder = await mkdtemp(join(dirtyRoot, "files-"));
    try {
      await write("unstaged.patch", await expectCheckedOutFiles({ attributeFiles, env, folder, repoRoot, safeArgs }));
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  });
}

/** Gives the tracked files that the person has left out and changed. A deletion travels: it has nothing to hide. */
async function listLeftOutChanges({
  env,
  leftOut,
  repoRoot,
  safeArgs,
  staged,
}: {
  env: NodeJS.ProcessEnv;
  leftOut: LeftOutFiles;
  repoRoot: string;
  safeArgs: readonly string[];
  /** Has git compare what is staged. */
  staged: readonly string[];
}): Promise<string[]> {
  const places = leftOut.paths.flatMap((path) => {
    if (isInFolder(path, repoRoot)) return ":(top)";
    return isInFolder(repoRoot, path) ? `:(top,literal)${relative(repoRoot, path)}` : [];
  });
  if (places.length === 0) return [];
  const list = (...options: string[]) =>
    runGit(
      repoRoot,
      [...safeArgs, "diff", "--name-only", "-z", "--no-renames", "--diff-filter=d", ...options, "--", ...places],
      { env, timeoutMs: TIMEOUT_MS },
    );
  const paths = [await list(...staged), await list()].flatMap((answer) => answer.split("\0").filter(Boolean));
  return [...new Set(paths)].filter((path) => leftOut.has(join(repoRoot, path)));
}

import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { withInspectionGit } from "../git/inspection-git.ts";
import { runGit } from "../git/run-command.ts";
import { expectCheckedOutFiles } from "./expect-checked-out-files.ts";
import { revealHiddenChanges } from "./reveal-hidden-changes.ts";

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
  repoRoot,
}: {
  dirtyRoot: string;
  headCommit: string | null;
  repoRoot: string;
}): Promise<void> {
  // Both see one index, or what is staged in between would be in neither.
  await withInspectionGit(repoRoot, [], async (safeArgs, env) => {
    for (const { args, input } of await revealHiddenChanges(repoRoot)) {
      // A split index would be written to the repository.
      await runGit(repoRoot, [...safeArgs, "-c", "core.splitIndex=false", ...args], {
        env,
        input,
        timeoutMs: TIMEOUT_MS,
      });
    }
    const diff = [...safeArgs, "diff", ...READABLE_BY_MACHINES];
    const write = (name: string, diffEnv: NodeJS.ProcessEnv, ...options: string[]) =>
      runGit(repoRoot, [...diff, `--output=${join(dirtyRoot, name)}`, ...options], {
        env: { ...diffEnv, GIT_DIFF_OPTS: undefined },
        timeoutMs: TIMEOUT_MS,
      });
    await write("staged.patch", env, "--cached", ...(headCommit ? [headCommit] : []));
    const folder = await mkdtemp(join(tmpdir(), "git-files-"));
    try {
      await write("unstaged.patch", await expectCheckedOutFiles({ env, folder, repoRoot, safeArgs }));
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  });
}

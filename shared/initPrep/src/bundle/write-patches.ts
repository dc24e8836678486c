import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { PRIVATE_FILE } from "@orvane/forgebay-core/private-file";
import { passOverEncryptedFiles, withInspectionGit } from "../git/inspection-git.ts";
import { runGit } from "../git/run-command.ts";
import type { ChosenWork } from "../local-work/choose-work.ts";
import { expectCheckedOutFiles } from "./expect-checked-out-files.ts";
import { holdBackChanges } from "./hold-back-changes.ts";
import { inspectIndex } from "./inspect-index.ts";
import { listPatchedFiles, type PatchedFiles } from "./list-patched-files.ts";
import { mayConvertFiles } from "./may-convert-files.ts";
import { INDEX_TIMEOUT_MS, updateIndex } from "./update-index.ts";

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

/** Else git may take a file that was only written again for a changed one. People turn it off in large repositories. */
const KNOWS_SAME_FILES = ["-c", "diff.autoRefreshIndex=true"];

/**
 * Writes what is staged on top of a commit, and what has changed since. Null stands for no commit. The patches hold exactly what
 * was chosen, and all deletions: these have nothing to hide.
 */
export async function writePatches({
  chosen,
  dirtyRoot,
  headCommit,
  onLateChange,
  onTrackedPath,
  repoRoot,
}: {
  chosen: ChosenWork;
  dirtyRoot: string;
  headCommit: string | null;
  /** Gets the files that nobody could choose, as they have only changed since. */
  onLateChange(path: string): void;
  /** Gets the files that are tracked where the patches begin. */
  onTrackedPath(path: string): void;
  repoRoot: string;
}): Promise<void> {
  // Both see one index, or what is staged in between would be in neither.
  await withInspectionGit(repoRoot, KNOWS_SAME_FILES, async (safeArgs, env) => {
    const place = { env, repoRoot, safeArgs };
    const isWanted = (path: string) => chosen.get(path) === "patch";
    const { attributeFiles, updates } = await inspectIndex({ ...place, isWanted, onPath: onTrackedPath });
    await updateIndex(updates, place);
    // Some may have been among the hidden ones.
    await passOverEncryptedFiles(repoRoot, safeArgs, env);
    const stagedOptions = ["--cached", ...(headCommit ? [headCommit] : [])];
    const staged = await listPatchedFiles(place, stagedOptions);
    const unstaged = await listPatchedFiles(place, []);
    const held = holdBackChanges({ chosen, onLateChange, staged, unstaged });
    await updateIndex(held.updates, place);

    const diff = [...safeArgs, "diff", ...READABLE_BY_MACHINES];
    const write = async (name: string, files: PatchedFiles, diffEnv: NodeJS.ProcessEnv, ...options: string[]) => {
      const path = join(dirtyRoot, name);
      // Git takes a start for each.
      if (files.size === 0) return writeFile(path, "", PRIVATE_FILE);
      await runGit(repoRoot, [...diff, `--output=${path}`, ...options], {
        env: { ...diffEnv, GIT_DIFF_OPTS: undefined },
        timeoutMs: INDEX_TIMEOUT_MS,
      });
    };
    await write("staged.patch", staged, env, ...stagedOptions);
    const { changedFiles } = held;
    // Tracked attributes hold on the machine also where somebody has just taken them out of their file here.
    const areConverted = changedFiles.length > 0 && (attributeFiles.length > 0 || (await mayConvertFiles(repoRoot)));
    if (!areConverted) return write("unstaged.patch", unstaged, env);
    // With the bundle, it goes also when the client is killed.
    const folder = await mkdtemp(join(dirtyRoot, "files-"));
    try {
      const options = { ...place, attributeFiles, changedFiles, folder };
      await write("unstaged.patch", unstaged, await expectCheckedOutFiles(options));
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  });
}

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

/** Override Git settings that would make diffs easier to read, but impossible for a machine to apply. */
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

/** Keeps git from listing files that were rewritten without a change. Large repositories often disable this. */
const KNOWS_SAME_FILES = ["-c", "diff.autoRefreshIndex=true"];

/**
 * Writes two patches: what is staged on top of `headCommit`, or of nothing, and what has changed since. They hold
 * exactly what was chosen, and all deletions, as these reveal nothing.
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
  /** Called for files that have changed too late for the person to choose them. */
  onLateChange(path: string): void;
  /** Called for the files that are tracked when the patches are begun. */
  onTrackedPath(path: string): void;
  repoRoot: string;
}): Promise<void> {
  // Both patches use one copy of the index. Otherwise a file that is staged in between would be in neither.
  await withInspectionGit(repoRoot, KNOWS_SAME_FILES, async (safeArgs, env) => {
    const place = { env, repoRoot, safeArgs };
    const isWanted = (path: string) => chosen.get(path) === "patch";
    const { attributeFiles, updates } = await inspectIndex({ ...place, isWanted, onPath: onTrackedPath });
    await updateIndex(updates, place);
    // Again, since the updates may have told git to look at encrypted files.
    await passOverEncryptedFiles(repoRoot, safeArgs, env);
    const stagedOptions = ["--cached", ...(headCommit ? [headCommit] : [])];
    const staged = await listPatchedFiles(place, stagedOptions);
    const unstaged = await listPatchedFiles(place, []);
    const held = holdBackChanges({ chosen, onLateChange, staged, unstaged });
    await updateIndex(held.updates, place);

    const diff = [...safeArgs, "diff", ...READABLE_BY_MACHINES];
    const write = async (name: string, files: PatchedFiles, diffEnv: NodeJS.ProcessEnv, ...options: string[]) => {
      const path = join(dirtyRoot, name);
      // Avoids starting git.
      if (files.size === 0) return writeFile(path, "", PRIVATE_FILE);
      await runGit(repoRoot, [...diff, `--output=${path}`, ...options], {
        env: { ...diffEnv, GIT_DIFF_OPTS: undefined },
        timeoutMs: INDEX_TIMEOUT_MS,
      });
    };
    await write("staged.patch", staged, env, ...stagedOptions);
    const { changedFiles } = held;
    // The machine applies tracked ".gitattributes" files, even if the person has just deleted them here.
    const areConverted = changedFiles.length > 0 && (attributeFiles.length > 0 || (await mayConvertFiles(repoRoot)));
    if (!areConverted) return write("unstaged.patch", unstaged, env);
    // Inside the bundle, so that the folder is deleted with the bundle even if the client is killed.
    const folder = await mkdtemp(join(dirtyRoot, "files-"));
    try {
      const options = { ...place, attributeFiles, changedFiles, folder };
      await write("unstaged.patch", unstaged, await expectCheckedOutFiles(options));
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  });
}

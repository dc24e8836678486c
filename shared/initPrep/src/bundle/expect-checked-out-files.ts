import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { locateGitDir } from "../git/locate-git-dir.ts";
import { maySettingsHold } from "../git/may-settings-hold.ts";
import { runGit } from "../git/run-command.ts";
import { INDEX_TIMEOUT_MS, type IndexPlace } from "./update-index.ts";

/**
 * Puts each changed file into the index as git on a machine will see it after a checkout: the patch has to fit that
 * version. It differs from the stored one if the file is older than its attributes, such as a large file from before
 * the project used Git LFS. Returns the environment in which git finds the new versions.
 */
export async function expectCheckedOutFiles({
  attributeFiles,
  changedFiles,
  env,
  folder,
  repoRoot,
  safeArgs,
}: IndexPlace & {
  /** Checked out first, since they decide how git converts the others. */
  attributeFiles: readonly string[];
  /** The files that differ between the index and the working folder. */
  changedFiles: readonly string[];
  /** An empty folder that has to stay for as long as the index is used. */
  folder: string;
}): Promise<NodeJS.ProcessEnv> {
  const changed = changedFiles.filter(isFindable);
  if (changed.length === 0) return env;

  const [files, objects] = [join(folder, "files"), join(folder, "objects")];
  for (const path of [files, objects]) await mkdir(path);
  const { commonDir } = locateGitDir(repoRoot);
  const ownEnv = {
    ...env,
    GIT_ALTERNATE_OBJECT_DIRECTORIES: JSON.stringify(join(commonDir, "objects")),
    GIT_OBJECT_DIRECTORY: objects,
  };
  const run = (command: readonly string[], paths: readonly string[]) =>
    runGit(files, [...safeArgs, "-c", "core.splitIndex=false", "-c", "core.safecrlf=false", ...command], {
      // GIT_LFS_SKIP_SMUDGE keeps Git LFS from downloading large files.
      env: { ...ownEnv, GIT_LFS_SKIP_SMUDGE: "1", GIT_WORK_TREE: files },
      input: paths.map((path) => `${path}\0`).join(""),
      timeoutMs: INDEX_TIMEOUT_MS,
    });
  const attributes = attributeFiles.filter(isFindable);
  if (maySettingsHold(repoRoot, /sparsecheckout/i)) {
    // Files that the sparse checkout leaves out may be here all the same: git mustn't skip them.
    await run(["update-index", "--no-skip-worktree", "-z", "--stdin"], [...attributes, ...changed]);
  }
  const checkOut = ["checkout-index", "--force", "-z", "--stdin"];
  if (attributes.length > 0) await run(checkOut, attributes);
  await run(checkOut, changed);
  await run(["update-index", "-z", "--stdin"], changed);
  return ownEnv;
}

/** Git wouldn't find a file whose name isn't Unicode: here, the name has "\ufffd" in it. */
function isFindable(path: string): boolean {
  return !path.includes("\ufffd");
}

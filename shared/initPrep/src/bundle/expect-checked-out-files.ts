import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { locateGitDir } from "../git/locate-git-dir.ts";
import { maySettingsHold } from "../git/may-settings-hold.ts";
import { runGit } from "../git/run-command.ts";
import { INDEX_TIMEOUT_MS, type IndexPlace } from "./update-index.ts";

/**
 * A patch has to fit what git reads from the file that a machine has checked out. That isn't what git has stored if the file
 * is older than its attributes, as large files are that came before Git LFS. Has the index expect that of the changed files,
 * and gives the environment in which git finds it.
 */
export async function expectCheckedOutFiles({
  attributeFiles,
  changedFiles,
  env,
  folder,
  repoRoot,
  safeArgs,
}: IndexPlace & {
  /** They decide what git makes of the others, and so have to be there first. */
  attributeFiles: readonly string[];
  /** Those that the index has, and that differ from it. */
  changedFiles: readonly string[];
  /** An empty one, for as long as the index is used. */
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
      // A large file would be downloaded.
      env: { ...ownEnv, GIT_LFS_SKIP_SMUDGE: "1", GIT_WORK_TREE: files },
      input: paths.map((path) => `${path}\0`).join(""),
      timeoutMs: INDEX_TIMEOUT_MS,
    });
  const attributes = attributeFiles.filter(isFindable);
  if (maySettingsHold(repoRoot, /sparsecheckout/i)) {
    // Of what a sparse checkout leaves out, some may be here all the same.
    await run(["update-index", "--no-skip-worktree", "-z", "--stdin"], [...attributes, ...changed]);
  }
  const checkOut = ["checkout-index", "--force", "-z", "--stdin"];
  if (attributes.length > 0) await run(checkOut, attributes);
  await run(checkOut, changed);
  await run(["update-index", "-z", "--stdin"], changed);
  return ownEnv;
}

/** By a name that isn't Unicode git wouldn't find the file again. */
function isFindable(path: string): boolean {
  return !path.includes("\ufffd");
}

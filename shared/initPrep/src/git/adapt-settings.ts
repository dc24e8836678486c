import { basename } from "node:path";
import { dropDiskSettings } from "./drop-disk-settings.ts";
import { readGit } from "./inspection-git.ts";
import { locateGitDir, resolveCheckoutConfig } from "./locate-git-dir.ts";
import { ignoreExit, runGit } from "./run-command.ts";

/** How this computer's git stores branches and worktrees. A machine's git may not know this form. */
const STORAGE_SETTINGS = ["extensions.refStorage", "extensions.relativeWorktrees"];

const PROJECT_ID = "forgebay.projectId";

/** Exit code of `git config`. */
const NOTHING_TO_REMOVE = 5;

/** Removes from a repository's copied settings what applies only to this computer. */
export async function adaptSettings(path: string, repoRoot: string): Promise<void> {
  const text = dropDiskSettings(path)?.toLowerCase();
  if (text === undefined) return;
  const edit = (...args: string[]) => runGit(repoRoot, ["config", "--file", path, ...args]);
  // Avoids starting git for a setting that isn't there: most repositories have none of them.
  const unset = async (key: string) => {
    const [, name = ""] = key.toLowerCase().split(".");
    if (text.includes(name)) await edit("--unset-all", key).catch(ignoreExit(NOTHING_TO_REMOVE));
  };
  for (const key of ["core.worktree", ...STORAGE_SETTINGS]) await unset(key);
  if (basename(path) !== "config") return unset("core.bare");
  if (text.replace("\tbare = false\n", "").includes("bare")) await edit("--replace-all", "core.bare", "false");

  const place = locateGitDir(repoRoot);
  if (place.gitDir === place.commonDir) return;
  // All worktrees share this file, so it may have another worktree's project id.
  const query = ["config", "--file", resolveCheckoutConfig(place), "--get", PROJECT_ID];
  const projectId = await readGit(repoRoot, query);
  await (projectId ? edit("--replace-all", PROJECT_ID, projectId) : unset(PROJECT_ID));
}

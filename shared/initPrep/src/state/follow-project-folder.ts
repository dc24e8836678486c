/*
 * Brings a project's stored state and its claims journal in line with the folder that the project
 * is in now. It does nothing without a state or if the state already names that folder, and throws
 * if the original folder is still found. The rewrite runs inside `withStateMutation`.
 */
import { basename } from "node:path";
import type { DesktopInitProject } from "@orvane/forgebay-core/init-contract/project-init-paths";
import type { RepoIdentity } from "../project/repo-identity.ts";
import { findOriginalFolder } from "../selection/find-original-folder.ts";
import { moveLayoutClaims } from "./layout-claims-journal.ts";
import type { LocalPrepStore } from "./local-prep-store.ts";
import { replaceFolder } from "./replace-folder.ts";

/** Lets a setup continue after its project's folder has moved. Throws for a copy, which is a project of its own. */
export async function followProjectFolder({
  project,
  repo: { projectId, repoRoot },
  store: { loadState, withStateMutation },
}: {
  project: DesktopInitProject;
  repo: RepoIdentity;
  store: LocalPrepStore;
}): Promise<void> {
  const isElsewhere = async () => {
    const state = await loadState();
    return state !== null && state.repo.repoRoot !== repoRoot;
  };
  if (!(await isElsewhere())) return;
  const original = await findOriginalFolder(project, repoRoot);
  if (original) throw new Error(`This project's folder is ${original}. Choose the other one anew.`);
  await withStateMutation(async (saveState) => {
    // Loaded anew, since the state may have changed or gone since the check above.
    const state = await loadState();
    if (!state) return;
    const from = state.repo.repoRoot;
    // Comes before the save: if the save fails, the state still names the old folder, so the next
    // call tries again.
    await moveLayoutClaims(project, from, repoRoot);
    const moved = replaceFolder(state, from, repoRoot);
    await saveState({ ...moved, repo: { ...moved.repo, projectId, folderName: basename(repoRoot) } });
  });
}

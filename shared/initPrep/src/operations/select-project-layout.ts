import { isDeepStrictEqual } from "node:util";
import type { JsonRecord } from "@orvane/forgebay-core/read-value";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { sumUpLocalWork } from "../local-work/dirty-worktree.ts";
import { findLeftHereWarnings } from "../local-work/find-left-here.ts";
import { listAddedFiles, readLocalWork } from "../local-work/local-work.ts";
import { normalizeSelectedProjectRepoRelPaths } from "../project/project-repo-selection.ts";
import { keepAddedFiles } from "../state/added-files.ts";
import { assertGitAccessEditingAllowed } from "../state/assert-git-access-editing-allowed.ts";
import { clearPreparedBundleAfterBundleAffectingChange } from "../state/clear-prepared-bundle.ts";

/** Changes which of a project's repositories travel, and which of the files beside them. Pages don't use it. */
export async function selectProjectLayout(
  context: LocalPrepContext,
  { selectedProjectRootEntryRelPaths, selectedRepoRelPaths }: Readonly<JsonRecord>,
): Promise<void> {
  await context.withLock(async () => {
    const current = await context.claimLayout();
    const hasOtherRepos = isOther(
      normalizeSelectedProjectRepoRelPaths(selectedRepoRelPaths),
      current.repos.map(({ relPath }) => relPath),
      current.missing.repoRelPaths,
    );
    const hasOtherEntries = isOther(
      selectedProjectRootEntryRelPaths,
      current.selectedProjectRootEntryRelPaths,
      current.missing.rootEntryRelPaths,
    );
    if (!hasOtherRepos && !hasOtherEntries) return;
    const known = await context.loadState();
    if (!known) throw new Error("Run `fgb agent-init start` before choosing repositories.");
    assertGitAccessEditingAllowed(known);

    const projectLayout = await context.claimLayout({ selectedProjectRootEntryRelPaths, selectedRepoRelPaths });
    const [localWork, shallowRepoWarnings] = await Promise.all([
      readLocalWork(projectLayout),
      findLeftHereWarnings(projectLayout),
    ]);
    await context.changeState(async (state) => {
      clearPreparedBundleAfterBundleAffectingChange(state, "project selection");
      state.dirtyWorktree = sumUpLocalWork(localWork, state.dirtyWorktree?.copyLocalChanges !== false);
      state.addedFiles = await keepAddedFiles(context.project, listAddedFiles(localWork));
      state.shallowRepoWarnings = shallowRepoWarnings;
      if (!hasOtherRepos) return;
      state.managedGithubAccess = null;
      state.repoSshSetup = null;
      state.repoSshPublicKey = null;
      state.repoSshPublicKeyFingerprint = null;
    });
  });
}

/** Whether a selection differs from the current one. Its order doesn't matter, and null changes nothing. */
function isOther(selection: unknown, current: readonly string[], missing: readonly string[]): boolean {
  if (selection === null || selection === undefined) return false;
  // Selected paths now missing from the folder stay selected until the next choice, so any choice is a change.
  return (
    missing.length > 0 || !Array.isArray(selection) || !isDeepStrictEqual(selection.toSorted(), current.toSorted())
  );
}

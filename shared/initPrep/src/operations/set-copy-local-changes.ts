import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { readProjectDirtyWorktreeState } from "../local-work/dirty-worktree.ts";
import { clearPreparedBundleAfterBundleAffectingChange } from "../state/clear-prepared-bundle.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { LocalChangesRequest, Sent } from "./requests.ts";

/** Stores whether changes that aren't committed travel along. */
export async function setCopyLocalChanges(
  context: LocalPrepContext,
  request: Sent<LocalChangesRequest>,
): Promise<DesktopLocalPrepSnapshot> {
  const copyLocalChanges = request.copyLocalChanges !== false;
  const projectLayout = await context.claimLayout();
  return context.changeState(async (state) => {
    const dirtyWorktree = await readProjectDirtyWorktreeState(projectLayout, copyLocalChanges);
    const wereCopied = state.dirtyWorktree?.copyLocalChanges !== false;
    if (copyLocalChanges !== wereCopied) clearPreparedBundleAfterBundleAffectingChange(state, "local changes");
    state.dirtyWorktree = dirtyWorktree;
    state.currentMessage = copyLocalChanges
      ? "Local changes will be included in the encrypted bundle."
      : "Local changes will not be included in the encrypted bundle.";
  });
}

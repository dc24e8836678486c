import { ensureGitRemoteSshKey } from "@orvane/forgebay-core/git-access/git-remote-ssh-key";
import { removeTrees } from "@orvane/forgebay-core/remove-trees";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { resolveBundleStagingDir } from "../staging/bundle-staging-dir.ts";
import { acquireLocalLock, releaseLocalLock } from "../state/local-lock.ts";
import { type AnyLocalPrepSnapshot, createProjectSelectionSnapshot } from "../state/local-prep-snapshot.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import type { SaveState } from "../state/local-prep-store.ts";
import { isWorkPhase, recoverAbandonedWork } from "../state/recover-abandoned-work.ts";
import { normalizeSelectedAgents } from "../state/request-values.ts";
import type { Sent, SnapshotRequest } from "./requests.ts";

/** How a project stands. Other pages aren't told. */
export async function getSnapshot(
  context: LocalPrepContext,
  { resourceConfigKey, selectedAgents }: Sent<SnapshotRequest>,
): Promise<AnyLocalPrepSnapshot> {
  const state = await loadRecovered(context);
  if (state) return context.describeState(state);
  return createProjectSelectionSnapshot({
    repo: context.repo,
    resourceConfigKey,
    selectedAgents: normalizeSelectedAgents(selectedAgents),
  });
}

/** An earlier client may have left a state that needs something done. */
function loadRecovered(context: LocalPrepContext): Promise<DesktopLocalPrepState | null> {
  return context.withStateMutation(async (saveState) => {
    const state = await loadWithoutAbandonedWork(context, saveState);
    if (state?.repoSshSetup?.status !== "enabled" || state.repoSshPublicKey) return state;
    // A page without the key says more than none. Whoever sets up or verifies the access hears what is wrong with it.
    const key = await ensureGitRemoteSshKey(context.project).catch(() => null);
    if (!key) return state;
    state.repoSshSetup.publicKeyPath = key.publicKeyPath;
    state.repoSshPublicKey = key.publicKey;
    state.repoSshPublicKeyFingerprint = key.publicKeyFingerprint;
    await saveState(state);
    return state;
  });
}

/** Work that nobody does any more ended with an earlier client. */
async function loadWithoutAbandonedWork(
  { loadState, project, repo }: LocalPrepContext,
  saveState: SaveState,
): Promise<DesktopLocalPrepState | null> {
  const found = await loadState();
  if (!isWorkPhase(found)) return found;
  if (!(await acquireLocalLock({ ...project, repoRoot: repo.repoRoot, skipIfHeld: true }))) return found;
  try {
    const state = await loadState();
    if (!state || !isWorkPhase(state)) return state;
    recoverAbandonedWork(state);
    await saveState(state);
    // Half a bundle holds copies of secrets, too.
    if (!state.bundle) await removeTrees(resolveBundleStagingDir(project));
    return state;
  } finally {
    await releaseLocalLock(project);
  }
}

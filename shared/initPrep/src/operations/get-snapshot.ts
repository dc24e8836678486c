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

/** Returns a project's snapshot to the page that asks for it. Other pages don't get it. */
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

/** Loads the state, and repairs what an earlier client left in it: abandoned work, or a missing public key. */
function loadRecovered(context: LocalPrepContext): Promise<DesktopLocalPrepState | null> {
  return context.withStateMutation(async (saveState) => {
    const state = await loadWithoutAbandonedWork(context, saveState);
    if (state?.repoSshSetup?.status !== "enabled" || state.repoSshPublicKey) return state;
    // Without the key, the page can still show everything else. Setting up or verifying the access reports the error.
    const key = await ensureGitRemoteSshKey(context.project).catch(() => null);
    if (!key) return state;
    state.repoSshSetup.publicKeyPath = key.publicKeyPath;
    state.repoSshPublicKey = key.publicKey;
    state.repoSshPublicKeyFingerprint = key.publicKeyFingerprint;
    await saveState(state);
    return state;
  });
}

/** Loads the state, and repairs it if it shows work that no process is doing any more. */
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
    // Deletes an unfinished bundle, too: it may hold copies of secrets.
    if (!state.bundle) await removeTrees(resolveBundleStagingDir(project));
    return state;
  } finally {
    await releaseLocalLock(project);
  }
}

import type { JsonRecord } from "@orvane/forgebay-core/read-value";
import { recoverAbandonedLocalScanState } from "../state/abandoned-scans.ts";
import { acquireLocalLock, releaseLocalLock } from "../state/local-lock.ts";
import { createProjectSelectionSnapshot, type DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import { normalizeSelectedAgents } from "../state/request-values.ts";
import type { LocalPrepContext } from "./local-prep-context.ts";

/** How a project stands. Other pages aren't told. */
export async function getSnapshot(
  context: LocalPrepContext,
  { resourceConfigKey, selectedAgents }: Readonly<JsonRecord>,
): Promise<DesktopLocalPrepSnapshot> {
  const state = await loadRecovered(context);
  if (state) return context.describeState(state);
  return createProjectSelectionSnapshot({
    repo: context.repo,
    resourceConfigKey,
    selectedAgents: normalizeSelectedAgents(selectedAgents),
  });
}

/** Scans that nobody runs any more ended with an earlier client. */
function loadRecovered({ loadState, project, repo, withStateMutation }: LocalPrepContext) {
  return withStateMutation(async (saveState): Promise<DesktopLocalPrepState | null> => {
    const found = await loadState();
    if (found?.phase !== "local_scan_running") return found;
    if (!(await acquireLocalLock({ ...project, repoRoot: repo.repoRoot, skipIfHeld: true }))) return found;
    try {
      const state = await loadState();
      if (state?.phase !== "local_scan_running") return state;
      recoverAbandonedLocalScanState(state);
      await saveState(state);
      return state;
    } finally {
      await releaseLocalLock(project);
    }
  });
}

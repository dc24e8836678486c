import { readdir } from "node:fs/promises";
import { join } from "node:path";
import {
  DESKTOP_INIT_LOCAL_LOCK_FILE_NAME,
  DESKTOP_INIT_LOCAL_PREP_STATE_FILE_NAME,
  type DesktopInitProject,
  resolveDesktopInitProjectStateDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { removeTrees } from "@orvane/forgebay-core/remove-trees";
import { cleanupProjectLayoutClaims } from "../project/project-layout-claims.ts";
import type { RepoIdentity } from "../project/repo-identity.ts";
import { removeScanThreads } from "../selection/remove-scan-threads.ts";
import { LAYOUT_CLAIMS_FILE_NAME, readLayoutClaims } from "./layout-claims-journal.ts";
import { createLocalPrepState } from "./local-prep-state.ts";
import type { LocalPrepStore } from "./local-prep-store.ts";

/**
 * Deletes all that the client keeps for a project's init, except for the lock that the caller holds, and removes what
 * the client left in the project's folder.
 */
export function removeLocalPrepState({
  project,
  repo,
  store: { loadState, withStateMutation },
}: {
  project: DesktopInitProject;
  repo: RepoIdentity;
  store: LocalPrepStore;
}): Promise<void> {
  return withStateMutation(async (saveState) => {
    const state = await loadState();
    // Saves a new state first: if the client ends before all files are deleted, its next run finds a setup that names
    // none of them. Saving may fail on a full disk, but the deletions below make room.
    if (state) await saveState(createLocalPrepState(state)).catch(() => {});

    await removeScanThreads(project);
    const folder = resolveDesktopInitProjectStateDir(project);
    const remove = (...names: string[]) => removeTrees(...names.map((name) => join(folder, name)));
    const last = [LAYOUT_CLAIMS_FILE_NAME, DESKTOP_INIT_LOCAL_PREP_STATE_FILE_NAME];
    const kept = [DESKTOP_INIT_LOCAL_LOCK_FILE_NAME, ...last];
    await remove(...(await readdir(folder)).filter((name) => !kept.includes(name)));
    for (const claims of [state?.projectLayoutClaims, ...(await readLayoutClaims(project))]) {
      await cleanupProjectLayoutClaims({ claims, repo });
    }
    await remove(...last);
  });
}

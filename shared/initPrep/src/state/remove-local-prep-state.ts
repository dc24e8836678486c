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
import { readLayoutClaims } from "./layout-claims-journal.ts";
import { createLocalPrepState } from "./local-prep-state.ts";
import type { LocalPrepStore } from "./local-prep-store.ts";

/**
 * Takes back what the client left in a project's folder, then deletes all that it keeps for the project's init, but for the
 * lock that the caller holds.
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
    for (const claims of [state?.projectLayoutClaims, ...(await readLayoutClaims(project))]) {
      await cleanupProjectLayoutClaims({ claims, repo });
    }
    // Should the client end before the last file is gone, it finds a setup that has just begun, and names no lost file.
    if (state) await saveState(createLocalPrepState({ ...state, projectLayoutClaims: null }));

    await removeScanThreads(project);
    const folder = resolveDesktopInitProjectStateDir(project);
    const remove = (...names: string[]) => removeTrees(...names.map((name) => join(folder, name)));
    const kept = [DESKTOP_INIT_LOCAL_LOCK_FILE_NAME, DESKTOP_INIT_LOCAL_PREP_STATE_FILE_NAME];
    await remove(...(await readdir(folder)).filter((name) => !kept.includes(name)));
    await remove(DESKTOP_INIT_LOCAL_PREP_STATE_FILE_NAME);
  });
}

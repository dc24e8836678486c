import { resolveDesktopInitPendingDataKeyPath } from "@orvane/forgebay-core/init-contract/project-init-paths";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { sumUpLocalWork } from "../local-work/dirty-worktree.ts";
import { findLeftHereWarnings } from "../local-work/find-left-here.ts";
import { listAddedFiles, readLocalWork } from "../local-work/local-work.ts";
import { keepAddedFiles } from "../state/added-files.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { createLocalPrepState } from "../state/local-prep-state.ts";
import {
  normalizeDesktopInitScanFocus,
  normalizeOptionalProjectInstanceTypeKey,
  normalizeSelectedAgents,
} from "../state/request-values.ts";
import { isUploadCommitted } from "../state/upload-progress.ts";
import type { InitializeRequest, Sent } from "./requests.ts";

/** Starts a project's setup from the beginning, unless the service has already taken the project over. */
export async function initializeLocalPrep(
  context: LocalPrepContext,
  request: Sent<InitializeRequest>,
): Promise<DesktopLocalPrepSnapshot> {
  const { project, repo } = context;
  const selectedAgents = normalizeSelectedAgents(request.selectedAgents);
  const resourceConfigKey = normalizeOptionalProjectInstanceTypeKey(request.resourceConfigKey);
  const scanFocus = normalizeDesktopInitScanFocus(request.scanFocus);

  return context.trackWork({ operation: "initialize_local_prep", selectedAgents, canBeStopped: true }, async () => {
    const projectLayout = await context.claimLayout(request);
    return context.recordFailure(
      (state) => {
        state.phase = "failed_recoverable";
        state.currentMessage = "Desktop local setup initialization needs attention.";
      },
      async () => {
        const known = await context.loadState();
        if (known && isUploadCommitted(known.upload)) {
          return context.changeState((state) => {
            state.currentMessage = "Remote setup is already in progress. Continue from Provision.";
          });
        }
        const [localWork, shallowRepoWarnings] = await Promise.all([
          readLocalWork(projectLayout),
          findLeftHereWarnings(projectLayout),
        ]);
        return context.replaceState(
          createLocalPrepState({
            addedFiles: await keepAddedFiles(project, listAddedFiles(localWork)),
            dirtyWorktree: sumUpLocalWork(localWork, request.copyLocalChanges !== false),
            pendingBundleDataKeyPath: resolveDesktopInitPendingDataKeyPath(project),
            projectLayoutClaims: projectLayout.markerClaims,
            repo,
            resourceConfigKey,
            scanFocus,
            selectedAgents,
            shallowRepoWarnings,
          }),
        );
      },
    );
  });
}

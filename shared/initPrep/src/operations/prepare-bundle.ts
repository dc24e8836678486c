/*
 * Turns an approved request into a staged bundle, and records a failure in the project's state so
 * that the person can try again. The request is read, bound to the files that the known review
 * lists, and stored together with the change to the packing phase. Then `stageProjectBundle` runs
 * until it gives a snapshot, each time in an emptied staging folder. The order matters: the
 * request is checked against the old review before it may replace it, and the state gives up the
 * old bundle before its files are deleted.
 */
import { removeTrees } from "@orvane/forgebay-core/remove-trees";
import { runUntilStopped } from "@orvane/forgebay-core/stop-signal";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { type ReportRecoverableError, reportRecoverableErrorBestEffort } from "../context/report-recoverable-error.ts";
import type { ManagedPostgresDumpToolResolver } from "../databases/create-managed-postgres-dump-tool-resolver.ts";
import { assertGitSigningReadyForBundle } from "../git-access/assert-git-signing-ready.ts";
import { isDesktopSetupReviewApproved } from "../plan/setup-review-state.ts";
import { resolveBundleStagingDir } from "../staging/bundle-staging-dir.ts";
import { explainStagingFailure } from "../staging/explain-staging-failure.ts";
import { assertUploadNotCommitted } from "../state/clear-prepared-bundle.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import { createUploadState } from "../state/upload-progress.ts";
import { bindPrepareRequest, readPrepareRequest, takePrepareRequest } from "./prepare-request.ts";
import type { BundleRequest, Sent } from "./requests.ts";
import { stageProjectBundle } from "./stage-project-bundle.ts";

/** Makes the bundle of what the person has approved, ready to be uploaded. */
export function createPrepareBundle({
  databaseDumpToolResolver,
  reportRecoverableError,
}: {
  databaseDumpToolResolver: ManagedPostgresDumpToolResolver | null;
  reportRecoverableError: ReportRecoverableError;
}) {
  return async function prepareBundle(
    context: LocalPrepContext,
    sent: Sent<BundleRequest>,
  ): Promise<DesktopLocalPrepSnapshot> {
    // Read before the work is tracked, so a malformed request just rejects and leaves the state
    // alone.
    const unbound = readPrepareRequest(sent);
    const { selectedAgents } = unbound;
    return context.trackWork(
      { operation: "prepare_bundle", selectedAgents, canBeStopped: true },
      async ({ signal }) => {
        const known = await context.loadState();
        if (!known) throw new Error("Run local setup scans before finalizing a bundle.");
        // Once an upload is committed, the machine uses that bundle: another one would come too late.
        assertUploadNotCommitted(known, "the bundle");
        // Errors up to here only reject. From `recordFailure` on, they also end up in the state
        // through `showFailure`.
        const claimedLayout = await context.claimLayout();
        const { projectRoot } = claimedLayout;
        return context.recordFailure(showFailure, async () => {
          const { homeDir } = context.project;
          // `known` is the state from before this request. If the sent review were stored first,
          // it could vouch for its own files.
          const request = await bindPrepareRequest(unbound, known, { homeDir, projectRoot });
          await context.changeState(async (state) => {
            await takePrepareRequest(state, request);
            beginPacking(state);
          });
          const stagingDir = resolveBundleStagingDir(context.project);
          try {
            return await runUntilStopped(signal, async () => {
              // A pass without a snapshot is repeated with a newly claimed layout; the first one
              // uses the layout claimed above.
              for (let projectLayout = claimedLayout; ; projectLayout = await context.claimLayout()) {
                // Also removes what an earlier client left here if it ended while packing.
                await removeTrees(stagingDir);
                const snapshot = await stageProjectBundle(context, request, {
                  databaseDumpToolResolver,
                  projectLayout,
                });
                if (snapshot) return snapshot;
                // Checks the approval again, so the loop ends with an error if the review is no
                // longer approved.
                await context.changeState(beginPacking);
              }
            });
          } catch (error) {
            // Must come before the removal, since it is given the staging folder to explain the
            // error with.
            const explained = await explainStagingFailure(error, { projectRoot, stagingRoot: stagingDir });
            // On a full disk, this makes room for the state that tells of the failure.
            await removeTrees(stagingDir);
            // After a stop, the caller gets the reason for the stop and not the error that
            // stopping caused in some step.
            signal.throwIfAborted();
            throw explained;
          }
        });
      },
    );
  };

  function showFailure(state: DesktopLocalPrepState): void {
    state.phase = "failed_recoverable";
    state.currentMessage = "Bundle preparation needs attention.";
    // The next attempt clears `latestError`, so the list is what keeps this failure.
    if (state.latestError) state.recoverableErrors.push(state.latestError);
    reportRecoverableErrorBestEffort(reportRecoverableError, "prepare_bundle", state);
  }
}

/**
 * Both checks come before the first assignment, so a refused state keeps its phase, upload and
 * bundle. Call it within `changeState`.
 */
function beginPacking(state: DesktopLocalPrepState): void {
  const { gitSigningSetup, setupReviewState } = state;
  if (!setupReviewState || !isDesktopSetupReviewApproved(setupReviewState)) {
    throw new Error("Approve the setup review before finalizing a bundle.");
  }
  assertGitSigningReadyForBundle(gitSigningSetup);
  state.phase = "packaging_bundle";
  state.currentMessage = "Preparing approved bundle contents.";
  state.latestError = null;
  state.upload = createUploadState();
  state.bundle = null;
}

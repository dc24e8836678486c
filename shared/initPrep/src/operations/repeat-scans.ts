import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { applyRescanStateToReview } from "../plan/apply-rescan-state-to-review.ts";
import { bindPlanToKnownFiles } from "../plan/bind-plan-to-known-files.ts";
import { readSetupReviewState } from "../plan/read-setup-review-state.ts";
import type { SetupReviewRescan } from "../plan/setup-review-rescan.ts";
import type { BatchScans } from "../scans/run-scans.ts";
import { stopUnfinishedLocalScans } from "../state/abandoned-scans.ts";
import type { AnyLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { LocalPrepScanState } from "../state/local-prep-state.ts";
import { normalizeSelectedAgents } from "../state/request-values.ts";
import { markScanCategories } from "../state/scan-rows.ts";
import { captureShellEnvironment } from "../state/shell-environment.ts";
import { isUploadCommitted } from "../state/upload-progress.ts";
import type { ReviewedRequest, Sent } from "./requests.ts";
import type { ScanOperationDeps } from "./run-local-prep-scans.ts";

export type RepeatScans = ReturnType<typeof createRepeatScans>;

interface Repetition {
  operation: "rescan_setup_review" | "retry_failed_setup_scans";
  rescan: SetupReviewRescan;
  texts: {
    /** The error once the service has taken the project over. */
    committed: string;
    started: string;
    needsAttention: string;
    endedWithFailures: string;
  };
  /** Gives further options for the scans. Throws if they can't be repeated. */
  chooseOptions(scanState: LocalPrepScanState): Partial<BatchScans>;
}

/** Runs scans of a review again. Whatever the person changes meanwhile stays. */
export function createRepeatScans({ batches, completeScans }: ScanOperationDeps) {
  return async function repeatScans(
    context: LocalPrepContext,
    request: Sent<ReviewedRequest>,
    { chooseOptions, operation, rescan, texts }: Repetition,
  ): Promise<AnyLocalPrepSnapshot> {
    const { scanCategories, sections } = rescan;
    const sentReview = readSetupReviewState(request.setupReviewState);
    const selectedAgents = normalizeSelectedAgents(request.selectedAgents);
    return batches.run(context, { operation, selectedAgents }, async (batch) => {
      const { scanFocus, scanState, setupReviewState, upload } = batch.state;
      if (isUploadCommitted(upload)) throw new Error(texts.committed);
      const projectLayout = await context.claimLayout();
      return context.recordFailure(
        (state) => {
          const message = "This scan didn’t finish. Retry it to finish reviewing this section.";
          if (stopUnfinishedLocalScans(state, message).length === 0) state.phase = "failed_recoverable";
          state.currentMessage = texts.needsAttention;
        },
        async () => {
          const options = chooseOptions(scanState);
          const { planVersion } = sentReview ?? setupReviewState ?? { planVersion: 1 };
          await context.changeState(async (state) => {
            const known = state.setupReviewState;
            const reviewState = sentReview && {
              ...sentReview,
              setupPlan: await bindPlanToKnownFiles({
                homeDir: context.project.homeDir,
                knownPlan: known?.setupPlan ?? null,
                plan: sentReview.setupPlan,
                projectRoot: projectLayout.projectRoot,
              }),
            };
            state.phase = "local_scan_running";
            state.currentMessage = texts.started;
            state.latestError = null;
            state.setupReviewState = applyRescanStateToReview({
              rescanRequest: rescan,
              reviewState: reviewState ?? known,
            });
            markScanCategories(state.scanState, scanCategories, {
              status: "rescanning",
              latestMessage: null,
              error: null,
              skippedAt: null,
            });
          });
          batch.signal.throwIfAborted();
          const { env: scanEnv } = await captureShellEnvironment({ cwd: context.repo.repoRoot, env: context.env });
          const failed = await batch.scan({
            ...options,
            projectLayout,
            review: { planVersion: planVersion + 1, sections },
            scanCategories,
            scanEnv,
            scanFocus,
          });
          const message = failed.length > 0 ? texts.endedWithFailures : "Review the updated setup plan.";
          return completeScans(context, batch, { message, projectLayout });
        },
      );
    });
  };
}

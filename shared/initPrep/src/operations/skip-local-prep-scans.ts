/*
 * Marks setup scans as skipped by giving each an output of its own and the status `reviewable`, so
 * the review can go on without them. The work runs as a batch: it refuses states in which skipping
 * is not allowed, claims the project layout, changes the scan rows together with the review, and
 * then hands over to the shared completion step. Nothing is sent to a scan runner.
 */
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { createSkippedDesktopLocalCodexScanOutput } from "../plan/scan-output.ts";
import { writeDesktopLocalCodexScanOutput } from "../plan/setup-plan-files.ts";
import { isCompletionDue } from "../scans/complete-scans.ts";
import { findScannedSections, refreshSetupReviewStateFromScans } from "../scans/refresh-setup-review.ts";
import type { AnyLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { normalizeLocalPrepScanCategories, normalizeSelectedAgents } from "../state/request-values.ts";
import { getRunnableInitialScanCategories, markScanCategories, resolveLockedScanFocus } from "../state/scan-rows.ts";
import { isUploadCommitted } from "../state/upload-progress.ts";
import type { ScansRequest, Sent } from "./requests.ts";
import type { ScanOperationDeps } from "./run-local-prep-scans.ts";

/** Leaves out scans that haven't run yet. They can still run later. */
export function createSkipLocalPrepScans({ batches, completeScans }: ScanOperationDeps) {
  return async function skipLocalPrepScans(
    context: LocalPrepContext,
    request: Sent<ScansRequest>,
  ): Promise<AnyLocalPrepSnapshot> {
    const { project } = context;
    const requested = normalizeLocalPrepScanCategories(request.scanCategories);
    const selectedAgents = normalizeSelectedAgents(request.selectedAgents);
    return batches.run(context, { operation: "skip_local_scan", selectedAgents }, async (batch) => {
      const { phase, upload } = batch.state;
      // These two checks stand outside `recordFailure`, so a refusal only throws and doesn't move
      // the project to `failed_recoverable`.
      if (isUploadCommitted(upload)) throw new Error("Cannot skip setup scans after upload is committed.");
      if (phase === "local_scan_running") throw new Error("Cannot skip setup scans while scans are running.");
      const projectLayout = await context.claimLayout(request);
      return context.recordFailure(
        (state) => {
          state.phase = "failed_recoverable";
          state.currentMessage = "Desktop setup scan skip needs attention.";
        },
        async () => {
          const scanFocus = resolveLockedScanFocus(batch.state, request.scanFocus);
          const scanCategories = getRunnableInitialScanCategories(batch.state.scanState, requested);
          const complete = (looksAgain: boolean) =>
            completeScans(context, batch, {
              looksAgain,
              message: "Review the setup plan before provisioning.",
              projectLayout,
            });
          // Nothing is left to skip, for example because all requested scans have run. If the
          // completion is still due, it is made up for here; otherwise the caller gets the current
          // state unchanged.
          if (scanCategories.length === 0) {
            return requested.length > 0 && isCompletionDue(batch.state)
              ? complete(false)
              : context.emit(context.describeState(await context.requireState()));
          }
          // Worked out from the rows as they are before the change below overwrites them.
          const sections = findScannedSections(batch.state.scanState, scanCategories);
          const skippedAt = new Date().toISOString();
          // The rows and the review sections change in one step, so no snapshot shows a skipped
          // scan beside a section that still waits for it.
          await context.changeState(async (state) => {
            state.scanFocus = scanFocus;
            state.latestError = null;
            for (const category of scanCategories) {
              const output = createSkippedDesktopLocalCodexScanOutput(category);
              markScanCategories(state.scanState, [category], {
                status: "reviewable",
                scanFocus,
                skippedAt,
                codexThreadId: null,
                codexHome: null,
                executionPath: null,
                outputPath: await writeDesktopLocalCodexScanOutput({ ...project, category, output }),
                latestMessage: "Skipped by user.",
                error: null,
              });
            }
            await refreshSetupReviewStateFromScans({ project, projectLayout, sections, state });
          });
          // Also called when other scans are still open: after one of five is skipped, the project
          // stays in `local_scan_pending`.
          return complete(true);
        },
      );
    });
  };
}

import { DESKTOP_INIT_SCAN_CATEGORIES } from "@orvane/forgebay-core/init-contract/scans";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { readProjectDirtyWorktreeState } from "../local-work/dirty-worktree.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import { type CompleteScans, isCompletionDue } from "../scans/complete-scans.ts";
import { detectGitSigning } from "../scans/detect-git-signing.ts";
import { findScannedSections, refreshSetupReviewStateFromScans } from "../scans/refresh-setup-review.ts";
import type { ScanBatch, ScanBatches } from "../scans/scan-batches.ts";
import { requeueUnfinishedLocalScans } from "../state/abandoned-scans.ts";
import type { AnyLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import { normalizeLocalPrepScanCategories, normalizeSelectedAgents } from "../state/request-values.ts";
import { getRunnableInitialScanCategories, markScanCategories, resolveLockedScanFocus } from "../state/scan-rows.ts";
import { captureShellEnvironment } from "../state/shell-environment.ts";
import { isUploadCommitted } from "../state/upload-progress.ts";
import type { ScansRequest, Sent } from "./requests.ts";

export interface ScanOperationDeps {
  batches: ScanBatches;
  completeScans: CompleteScans;
}

const OPEN_REVIEW = "Review the setup plan before provisioning.";
const OPEN_REVIEW_WITH_FAILURES = "Review completed scan results and rescan failed sections before provisioning.";

/** Finds out what a project needs on its machine. Runs only scans that haven't run yet or were skipped. */
export function createRunLocalPrepScans({ batches, completeScans }: ScanOperationDeps) {
  return async function runLocalPrepScans(
    context: LocalPrepContext,
    request: Sent<ScansRequest>,
  ): Promise<AnyLocalPrepSnapshot> {
    const requested = normalizeLocalPrepScanCategories(request.scanCategories);
    const selectedAgents = normalizeSelectedAgents(request.selectedAgents);
    return batches.run(context, { operation: "local_scan", selectedAgents }, async (batch) => {
      if (isUploadCommitted(batch.state.upload)) {
        return batch.tell("Remote setup is already in progress. Continue from Provision.");
      }
      const projectLayout = await context.claimLayout(request);
      return context.recordFailure(markFailed, () => runRequested(batch, projectLayout));
    });

    async function runRequested(batch: ScanBatch, projectLayout: DesktopProjectLayout) {
      const { phase, scanState } = batch.state;
      // No scans are running: the phase is a leftover of a client that ended during its scans. `markFailed` repairs it.
      if (phase === "local_scan_running") throw new Error("Desktop setup scans are already running.");
      const scanFocus = resolveLockedScanFocus(batch.state, request.scanFocus);
      const scanCategories = getRunnableInitialScanCategories(scanState, requested);
      if (scanCategories.length === 0) {
        return requested.length > 0 && isCompletionDue(batch.state)
          ? completeScans(context, batch, { message: OPEN_REVIEW, projectLayout })
          : context.emit(context.describeState(await context.requireState()));
      }

      const sections = findScannedSections(scanState, scanCategories);
      const runsAll = scanCategories.length === DESKTOP_INIT_SCAN_CATEGORIES.length;
      await context.changeState(async (state) => {
        state.phase = "local_scan_running";
        state.scanFocus = scanFocus;
        state.currentMessage = runsAll ? "Running setup scans." : "Running selected setup scans.";
        state.latestError = null;
        const started = { status: "running", latestMessage: null, error: null, scanFocus, skippedAt: null } as const;
        markScanCategories(state.scanState, scanCategories, started);
        await refreshSetupReviewStateFromScans({ project: context.project, projectLayout, sections, state });
      });
      const failed = await batch.scan({
        autoRetryTransportInterruptions: true,
        projectLayout,
        review: { sections },
        scanCategories,
        scanEnv: await prepareScans(context, batch, projectLayout),
        scanFocus,
      });
      const message = failed.length > 0 ? OPEN_REVIEW_WITH_FAILURES : OPEN_REVIEW;
      return completeScans(context, batch, { looksAgain: true, message, projectLayout });
    }
  };
}

/** Fills in what a project's state lacks before its first scan, and gives the environment for the scans. */
async function prepareScans(
  context: LocalPrepContext,
  { state, tell }: ScanBatch,
  projectLayout: DesktopProjectLayout,
): Promise<NodeJS.ProcessEnv> {
  if (!state.dirtyWorktree) {
    const dirtyWorktree = await readProjectDirtyWorktreeState(projectLayout, true);
    await context.changeState((state) => {
      state.dirtyWorktree ??= dirtyWorktree;
    });
  }
  await tell("Capturing the project shell environment for local setup scans.");
  const { captured, env } = await captureShellEnvironment({ cwd: context.repo.repoRoot, env: context.env });
  if (!state.gitSigningSetup) {
    await tell("Checking local Git signing configuration.");
    await detectGitSigning(context, { env, projectLayout });
  }
  await tell(
    captured
      ? "Running Codex local setup scans."
      : "Running Codex local setup scans with the desktop process environment.",
  );
  return env;
}

function markFailed(state: DesktopLocalPrepState): void {
  const hasRequeued = requeueUnfinishedLocalScans(state).length > 0;
  state.phase = hasRequeued ? "local_scan_pending" : "failed_recoverable";
  state.currentMessage = "Desktop local setup scan needs attention.";
}

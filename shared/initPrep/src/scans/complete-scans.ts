import type { WorkControls } from "../context/active-local-work.ts";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { findLeftHereWarnings } from "../local-work/find-left-here.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { createApprovals, type DesktopLocalPrepState } from "../state/local-prep-state.ts";
import { areInitialScanCategoriesResolved } from "../state/scan-rows.ts";
import { isAnythingUnknown, scanWhatCanTravel } from "./scan-what-can-travel.ts";

export type CompleteScans = ReturnType<typeof createCompleteScans>;

/** Updates the setup after a batch of scans. When no scan is left to run, the person can go through the review. */
export function createCompleteScans({ individualAgentSkills }: { individualAgentSkills: boolean }) {
  return async function completeScans(
    context: LocalPrepContext,
    { signal, snapshotFields }: WorkControls,
    {
      looksAgain = false,
      message,
      projectLayout,
    }: {
      /** Whether to look again for agent settings and conversations that were already scanned. */
      looksAgain?: boolean;
      message: string;
      projectLayout: DesktopProjectLayout;
    },
  ): Promise<DesktopLocalPrepSnapshot> {
    const { changeState, requireState } = context;
    const { scanState } = await requireState();
    if (!areInitialScanCategoriesResolved(scanState)) {
      return changeState((state) => {
        state.phase = "local_scan_pending";
        state.currentMessage = "Run the remaining setup scans.";
      });
    }
    await scanWhatCanTravel(context, {
      individualAgentSkills,
      looksAgain,
      projectLayout,
      signal,
      snapshotFields,
    });
    // Looks again, since the project may have changed since its setup began.
    const shallowRepoWarnings = await findLeftHereWarnings(projectLayout);
    return changeState((state) => {
      state.shallowRepoWarnings = shallowRepoWarnings;
      state.phase = "awaiting_setup_review";
      state.approvals = createApprovals("needs_review");
      state.currentMessage = message;
      state.latestError = null;
    });
  };
}

/** Whether the scans are done but the review isn't ready, as when the client ended in between. */
export function isCompletionDue(state: DesktopLocalPrepState): boolean {
  const isReviewOpen = state.approvals.env_files.status !== "pending_scan";
  return areInitialScanCategoriesResolved(state.scanState) && (!isReviewOpen || isAnythingUnknown(state));
}

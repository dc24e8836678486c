import { recoverAbandonedLocalScanState } from "./abandoned-scans.ts";
import type { DesktopLocalPrepState, LocalPrepPhase } from "./local-prep-state.ts";

/** Functions that repair a state whose work ended with the client, keyed by the phase of that work. */
const RECOVERIES: Partial<Record<LocalPrepPhase, (state: DesktopLocalPrepState) => void>> = {
  local_scan_running: recoverAbandonedLocalScanState,
  packaging_bundle(state) {
    state.phase = "awaiting_setup_review";
    state.currentMessage = "The bundle wasn't finished. Prepare it again.";
  },
  uploading_bundle(state) {
    state.phase = "bundle_prepared";
    state.currentMessage = "The upload was interrupted. Upload the bundle to go on where it ended.";
  },
};

/** Whether the project is in a phase that lasts only while work on it runs. */
export function isWorkPhase(state: DesktopLocalPrepState | null): boolean {
  return !!state && state.phase in RECOVERIES;
}

/** Call this only if no work on the project is running. */
export function recoverAbandonedWork(state: DesktopLocalPrepState): void {
  RECOVERIES[state.phase]?.(state);
}

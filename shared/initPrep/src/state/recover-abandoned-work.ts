import { recoverAbandonedLocalScanState } from "./abandoned-scans.ts";
import type { DesktopLocalPrepState, LocalPrepPhase } from "./local-prep-state.ts";

/** Brings a state in order whose work ended with the client, by the phase of that work. */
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

/** Whether somebody has to work on the project in this phase. */
export function isWorkPhase(state: DesktopLocalPrepState | null): boolean {
  return !!state && state.phase in RECOVERIES;
}

/** Only when nobody works on the project. */
export function recoverAbandonedWork(state: DesktopLocalPrepState): void {
  RECOVERIES[state.phase]?.(state);
}

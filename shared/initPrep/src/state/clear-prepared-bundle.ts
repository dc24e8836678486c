import { cleanupPreparedBundleArtifacts } from "../bundle/cleanup-prepared-bundle-artifacts.ts";
import type { DesktopLocalPrepState, LocalPrepPhase } from "./local-prep-state.ts";
import { createUploadState, isUploadCommitted } from "./upload-progress.ts";

const BUNDLE_PHASES: readonly LocalPrepPhase[] = [
  "bundle_prepared",
  "packaging_bundle",
  "uploading_bundle",
  "awaiting_bundle_upload",
];

/**
 * Drops a bundle that no longer holds what the person chose; the label names what changes. For a step of `changeState`.
 * Work that is packing meanwhile finds its phase gone, and has to begin again.
 */
export async function clearPreparedBundleAfterBundleAffectingChange(
  state: DesktopLocalPrepState,
  label: string,
): Promise<void> {
  assertUploadNotCommitted(state, label);
  await cleanupPreparedBundleArtifacts(state.bundle);
  state.upload = createUploadState();
  state.bundle = null;
  if (BUNDLE_PHASES.includes(state.phase)) state.phase = "awaiting_setup_review";
}

export function assertUploadNotCommitted({ upload }: Pick<DesktopLocalPrepState, "upload">, label: string): void {
  if (isUploadCommitted(upload)) throw new Error(`Cannot change ${label} after upload is committed.`);
}

import type { DesktopLocalPrepState, LocalPrepPhase } from "./local-prep-state.ts";
import type { PreparedBundleRecord } from "./prepared-bundle.ts";
import { createUploadState, isUploadCommitted } from "./upload-progress.ts";

const BUNDLE_PHASES: readonly LocalPrepPhase[] = [
  "bundle_prepared",
  "packaging_bundle",
  "uploading_bundle",
  "awaiting_bundle_upload",
];

/**
 * Drops a bundle that no longer holds what the person chose; the label names what changes. Call it within
 * `changeState`, which deletes the files afterwards. Work that is packing meanwhile notices that the phase was reset,
 * and begins again.
 */
export function clearPreparedBundleAfterBundleAffectingChange(state: DesktopLocalPrepState, label: string): void {
  assertUploadNotCommitted(state, label);
  state.upload = createUploadState();
  state.bundle = null;
  if (BUNDLE_PHASES.includes(state.phase)) state.phase = "awaiting_setup_review";
}

/** Throws if the contents of the bundle can't change any more: once its upload is committed, and while it is sent. */
export function assertUploadNotCommitted(state: Pick<DesktopLocalPrepState, "bundle" | "upload">, label: string): void {
  if (isUploadCommitted(state.upload)) throw new Error(`Cannot change ${label} after upload is committed.`);
  assertBundleNotHeld(state);
}

export function assertBundleNotHeld({ bundle }: Pick<DesktopLocalPrepState, "bundle">): void {
  if (bundle && held.has(bundle.stagingRoot)) throw new Error("Desktop setup is already running for this project.");
}

/** The folders of the bundles that this process sends right now. */
const held = new Set<string>();

/** Keeps a bundle as it is until the step has ended. */
export async function holdPreparedBundle<Result>(
  { stagingRoot }: PreparedBundleRecord,
  step: () => Promise<Result>,
): Promise<Result> {
  held.add(stagingRoot);
  try {
    return await step();
  } finally {
    held.delete(stagingRoot);
  }
}

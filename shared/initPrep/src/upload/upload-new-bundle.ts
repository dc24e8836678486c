/*
 * Takes a prepared bundle from the saved state to a running transfer: it joins or starts the job,
 * packs the bundle, checks its size, opens an upload session and sends the file. Two cases end
 * early with a snapshot: the job already has the last upload, or the packed bundle is too large.
 * State is changed through the `BundleUpload` passed in, and the order matters because preparing
 * the bundle clears what the check for an earlier upload reads.
 */
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import {
  DESKTOP_INIT_MAX_COMBINED_BUNDLE_BYTES,
  DESKTOP_INIT_MAX_UNCOMPRESSED_BUNDLE_BYTES,
  evaluateDesktopInitBundleSize,
} from "@orvane/forgebay-core/init-contract/bundle";
import { directorySize } from "../bundle/directory-size.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { PreparedBundleRecord } from "../state/prepared-bundle.ts";
import { toRedactedError } from "../state/redacted-error.ts";
import { createUploadState, isUploadCommitted } from "../state/upload-progress.ts";
import type { BundleUpload } from "./bundle-upload.ts";
import { type DesktopInitJob, isWaitingForBundle, readCommittedManifest } from "./init-job.ts";
import { beginUpload, showStartedJob } from "./join-init-job.ts";
import { openUploadSession } from "./open-upload-session.ts";
import { type PackedBundle, packBundle } from "./packing/pack-bundle.ts";
import { sendNewBundle } from "./send-new-bundle.ts";
import { startOrResumeDesktopInitJobForUpload } from "./start-init-job.ts";

/** Packs the prepared bundle under a new key and sends it. */
export async function uploadNewBundle(upload: BundleUpload): Promise<DesktopLocalPrepSnapshot> {
  await beginUpload(upload, "Starting bundle upload.");
  const job = await startOrResumeDesktopInitJobForUpload(upload);
  // Must run before `takePreparedBundle`, which can replace the upload state that holds the
  // manifest compared here.
  const started = await findStartedJob(upload, job);
  if (started) return started;

  const { project, signal } = upload;
  const bundle = await takePreparedBundle(upload);
  const packed = await packBundle({ project, signal, stagingRoot: bundle.stagingRoot });
  const measured = await measurePackedBundle(bundle, packed);
  // Checked before a session is opened, so no upload URLs are requested for a bundle that can't be
  // sent.
  if (!measured.sizeEvaluation.ok) return showTooLargeBundle(upload, measured);
  const { manifest, session } = await openUploadSession(upload, { bundle: measured, jobId: job.jobId, packed });
  return sendNewBundle(upload, { encryptedPath: packed.encryptedPath, manifest, session });
}

/** Shows the job if it already has the bundle of the last upload: this client may have missed the answer. */
async function findStartedJob(upload: BundleUpload, job: DesktopInitJob): Promise<DesktopLocalPrepSnapshot | null> {
  const { manifest } = (await upload.requireState()).upload;
  const committed = readCommittedManifest(job);
  // The session id tells this client's last upload from a bundle that came from another one.
  const isSame = !!committed && committed.object?.uploadSessionId === manifest?.object?.uploadSessionId;
  // A job that is still waiting needs the bundle again, even if the ids match, so the upload goes
  // on.
  return isSame && !isWaitingForBundle(job) ? showStartedJob(upload, job, committed) : null;
}

/** Forgets the file and the key of an earlier upload before they are replaced: no other run may go on with them. */
async function takePreparedBundle({ changeState, requireState }: BundleUpload): Promise<PreparedBundleRecord> {
  const { bundle: named } = await requireState();
  // The saved record can outlive its staging folder, so the folder itself is checked.
  const isThere = !!named && (await exists(named.stagingRoot));
  await changeState((state) => {
    state.currentMessage = "Compressing bundle.";
    // A committed upload keeps its record and loses only the data for resuming. Otherwise the
    // whole upload state starts anew.
    if (isUploadCommitted(state.upload)) state.upload.multipartUpload = null;
    else state.upload = createUploadState();
    // Without the folder there is nothing to pack. Clearing the record makes the check below fail
    // now and leaves no stale bundle for later runs.
    if (!isThere) state.bundle = null;
    delete state.bundle?.encryptedPath;
    delete state.bundle?.tarPath;
  });
  // Read again, because the change above may have removed the bundle.
  const { bundle } = await requireState();
  if (!bundle) throw new Error("Finalize the bundle before uploading it.");
  return bundle;
}

/**
 * Returns a new record and saves nothing. The caller decides whether it goes to the session or
 * into the state as too large.
 */
async function measurePackedBundle(
  bundle: PreparedBundleRecord,
  { encryptedPath, encryptedSizeBytes }: PackedBundle,
): Promise<PreparedBundleRecord> {
  // Walks the staging folder only if the record doesn't have its size yet.
  const uncompressedSizeBytes = bundle.uncompressedSizeBytes ?? directorySize(bundle.stagingRoot);
  return {
    ...bundle,
    encryptedPath,
    encryptedSizeBytes,
    uncompressedSizeBytes,
    // The same as the encrypted size: encryption adds no byte.
    tarSizeBytes: encryptedSizeBytes,
    maxUncompressedBytes: DESKTOP_INIT_MAX_UNCOMPRESSED_BUNDLE_BYTES,
    maxCombinedBytes: DESKTOP_INIT_MAX_COMBINED_BUNDLE_BYTES,
    sizeEvaluation: evaluateDesktopInitBundleSize({ uncompressedSizeBytes, encryptedSizeBytes }),
  };
}

/**
 * Resolves with a snapshot instead of throwing. The phase goes back to `bundle_prepared`, so the
 * user can shrink the bundle and upload again.
 */
function showTooLargeBundle(
  { changeState }: BundleUpload,
  bundle: PreparedBundleRecord,
): Promise<DesktopLocalPrepSnapshot> {
  const error = new Error(`Desktop init bundle is too large: ${bundle.sizeEvaluation.reasons.join(", ")}.`);
  return changeState((state) => {
    // Saves the measured sizes, the limits and the evaluation along with the error.
    state.bundle = bundle;
    state.phase = "bundle_prepared";
    state.latestError = toRedactedError(error, "desktop_init_bundle_too_large");
    state.currentMessage = "Bundle is too large. Remove optional contents and upload again.";
  });
}

/*
 * Hands an uploaded bundle over to the service by sending its manifest, then records the job that
 * comes back. A fresh upload is first marked as uploaded, so the state holds that fact even if the
 * commit fails. A bundle from an earlier run goes through `joinInitJob` first and is committed
 * only if the job still waits for it. Both ways end in the same service call, whose errors reach
 * the caller.
 */
import { readRecord } from "@orvane/forgebay-core/read-value";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { CompletedMultipartPart } from "../state/multipart-upload-state.ts";
import type { DesktopInitUploadManifest } from "../state/upload-manifest.ts";
import { setUploadProgressState } from "../state/upload-progress.ts";
import type { BundleUpload } from "./bundle-upload.ts";
import { type DesktopInitJob, readCommittedManifest, requireInitJob } from "./init-job.ts";
import { assertUploadedManifestMatchesRepo, joinInitJob, showCommittedJob } from "./join-init-job.ts";

/** Notes that storage has every byte, then commits the bundle. From there the service's job goes on by itself. */
export async function commitCompleteUpload(
  upload: BundleUpload,
  { completedParts, manifest }: { completedParts?: CompletedMultipartPart[]; manifest: DesktopInitUploadManifest },
): Promise<DesktopLocalPrepSnapshot> {
  const { encryptedSizeBytes: totalBytes } = manifest;
  await upload.changeState((state) => {
    // In this callback, `upload` is the state's upload record and hides the parameter of the same
    // name.
    const { upload } = state;
    upload.status = "uploaded";
    upload.manifest = manifest;
    if (completedParts && upload.multipartUpload) upload.multipartUpload.completedParts = completedParts;
    setUploadProgressState({ confirmedBytes: totalBytes, totalBytes, transferringBytes: 0, upload });
  });
  // If this throws, the state keeps the status "uploaded" and the manifest, while the phase stays
  // as it was.
  const job = await commit(upload, manifest);
  return upload.changeState((state) => {
    state.phase = "remote_provisioning";
    state.upload.status = "committed";
    state.backendJob = job;
    state.currentMessage = "Remote provisioning has started.";
  });
}

/** Continues an earlier run that has uploaded the whole bundle. */
export async function commitPreviouslyUploadedBundle(upload: BundleUpload): Promise<DesktopLocalPrepSnapshot> {
  const { manifest: stored } = (await upload.requireState()).upload;
  // Throws for a missing manifest or another project's before anything goes to the service.
  const manifest = assertUploadedManifestMatchesRepo({ manifest: stored, repo: upload.repo });
  const joined = await joinInitJob(upload, { manifest, currentMessage: "Reconciling uploaded bundle." });
  return joined ?? commitStoredBundle(upload, manifest);
}

/** Commits a bundle that should be in storage already. Its upload status changes only if the service accepts it. */
export async function commitStoredBundle(
  upload: BundleUpload,
  manifest: DesktopInitUploadManifest,
): Promise<DesktopLocalPrepSnapshot> {
  await upload.changeState((state) => {
    state.currentMessage = "Committing uploaded bundle.";
  });
  const job = await commit(upload, manifest);
  // The answer's manifest comes first, because its key envelope status decides which upload status
  // is shown.
  return showCommittedJob(upload, {
    job,
    manifest: readCommittedManifest(job) ?? manifest,
    currentMessage: "Remote provisioning has started.",
  });
}

async function commit({ call }: BundleUpload, manifest: DesktopInitUploadManifest): Promise<DesktopInitJob> {
  // An answer without a job id throws here, before a caller marks anything as committed.
  return requireInitJob(readRecord(await call("commitDesktopInitUpload", { jobId: manifest.jobId, manifest })).job);
}

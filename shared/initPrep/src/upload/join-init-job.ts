/*
 * Ties an upload to the service's job and writes that job into the project's state. `joinInitJob`
 * shows the start, starts or resumes the job and checks that it belongs to the bundle. It then
 * either shows a job that has its bundle already or returns null, which tells the caller to go on
 * with the upload or the commit. The manifest check at the end protects callers from the stored
 * data of another project.
 */
import { isRecord, readText } from "@orvane/forgebay-core/read-value";
import type { RepoIdentity } from "../project/repo-identity.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { DesktopInitUploadManifest } from "../state/upload-manifest.ts";
import type { BundleUpload } from "./bundle-upload.ts";
import {
  type DesktopInitJob,
  isWaitingForBundle,
  readCommittedManifest,
  readJobPhase,
  readKeyEnvelopeStatus,
} from "./init-job.ts";
import { showConfirmedBytes } from "./multipart/completed-parts.ts";
import { startOrResumeDesktopInitJobForUpload } from "./start-init-job.ts";

/** Shows that an upload begins, and clears an earlier failure. */
export async function beginUpload(
  { changeState, selectedAgents }: BundleUpload,
  currentMessage: string,
): Promise<void> {
  await changeState((state) => {
    state.phase = "uploading_bundle";
    state.currentMessage = currentMessage;
    state.latestError = null;
    state.selectedAgents = selectedAgents;
    // Bytes that were in transit when an earlier run stopped don't count any more. With another
    // status, the counters stay as they are.
    if (state.upload.status === "uploading") showConfirmedBytes(state.upload);
    delete state.upload.wasRefused;
  });
}

/** Resumes the job of a bundle from an earlier run. Null if the job still waits for the bundle. */
export async function joinInitJob(
  upload: BundleUpload,
  { currentMessage, manifest }: { currentMessage: string; manifest: DesktopInitUploadManifest },
): Promise<DesktopLocalPrepSnapshot | null> {
  await beginUpload(upload, currentMessage);
  const job = await startOrResumeDesktopInitJobForUpload(upload);
  // Has to come before the job's manifest is used, or another bundle's manifest could replace the
  // stored one.
  assertBackendJobMatchesUploadedManifest({ job, manifest, repo: upload.repo });
  const committed = readCommittedManifest(job);
  // Passes on the job's manifest instead of the stored one, so that the upload status follows what
  // the service reports about the key.
  if (committed) return showStartedJob(upload, job, committed);
  // A job that neither has a bundle nor waits for one can't take this one, so the caller must not
  // go on.
  if (!isWaitingForBundle(job)) throw new Error("Desktop init job is not waiting for the uploaded bundle.");
  return null;
}

/** Shows the job of a bundle that is committed already: an earlier run may have missed the answer. */
export function showStartedJob(upload: BundleUpload, job: DesktopInitJob, manifest: DesktopInitUploadManifest) {
  return showCommittedJob(upload, { job, manifest, currentMessage: "Remote provisioning has already started." });
}

export function showCommittedJob(
  { changeState }: BundleUpload,
  {
    currentMessage,
    job,
    manifest,
  }: { currentMessage: string; job: DesktopInitJob; manifest: DesktopInitUploadManifest },
): Promise<DesktopLocalPrepSnapshot> {
  return changeState((state) => {
    state.phase = readJobPhase(job);
    state.backendJob = job;
    state.currentMessage = currentMessage;
    state.upload.status = getCommittedUploadStatusForManifest(manifest);
    state.upload.manifest = manifest;
  });
}

function getCommittedUploadStatusForManifest(manifest: DesktopInitUploadManifest): "committed" | "key_envelope_sent" {
  // For example, "extracted" gives "key_envelope_sent", while "not_requested", which a new
  // manifest starts with, gives "committed".
  const hasKey = ["envelope_committed", "extracted"].includes(readKeyEnvelopeStatus(manifest));
  return hasKey ? "key_envelope_sent" : "committed";
}

function assertBackendJobMatchesUploadedManifest({
  job,
  manifest,
  repo,
}: {
  job: DesktopInitJob;
  manifest: DesktopInitUploadManifest;
  repo: RepoIdentity;
}): void {
  // The job id ties the job to the bundle, the other two fields tie it to the project. A field
  // that the job lacks counts as a mismatch.
  const isSame =
    job.jobId === manifest.jobId && job.projectId === repo.projectId && job.projectFingerprint === repo.fingerprint;
  if (!isSame) throw new Error("Uploaded bundle manifest does not match the current desktop init job.");
}

/** Returns the stored manifest. Throws if it is damaged or another project's. */
export function assertUploadedManifestMatchesRepo({
  manifest,
  repo,
}: {
  manifest: DesktopInitUploadManifest | null;
  repo: RepoIdentity;
}): DesktopInitUploadManifest {
  if (!isRecord(manifest)) throw new Error("Uploaded bundle manifest is missing.");
  const { jobId, projectFingerprint, projectId } = manifest;
  // An empty job id is refused too, since later requests identify the job by it.
  if (projectId !== repo.projectId || projectFingerprint !== repo.fingerprint || !readText(jobId)) {
    throw new Error("Uploaded bundle manifest does not match the selected project.");
  }
  return manifest;
}

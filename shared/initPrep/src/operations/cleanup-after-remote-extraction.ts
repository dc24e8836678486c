/*
 * Checks whether the remote machine has extracted the key envelope, and only then drops the bundle
 * from the state and removes the pending data key. Until then, a call changes nothing but the
 * message, so it can be repeated.
 */
import { isRecord } from "@orvane/forgebay-core/read-value";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { assertBundleNotHeld } from "../state/clear-prepared-bundle.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { readCommittedManifest, readKeyEnvelopeStatus } from "../upload/init-job.ts";
import { removePendingDataKey } from "../upload/pending-data-key.ts";
import type { InitJobRequest, Sent } from "./requests.ts";

/** Deletes the bundle and its key once the machine has taken everything out of it. */
export async function cleanupAfterRemoteExtraction(
  { changeState, project, requireState }: LocalPrepContext,
  { backendJob }: Sent<InitJobRequest>,
): Promise<DesktopLocalPrepSnapshot> {
  const state = await requireState();
  // A job sent with the request takes precedence over the saved one.
  const job = isRecord(backendJob) ? backendJob : state.backendJob;
  const manifest = job && readCommittedManifest(job);
  // The saved manifest is asked only if the job's manifest gives no status.
  const keyStatus = readKeyEnvelopeStatus(manifest) || readKeyEnvelopeStatus(state.upload.manifest);
  if (keyStatus !== "extracted") {
    return changeState((state) => {
      state.currentMessage = "Waiting for remote bundle extraction.";
    });
  }
  const snapshot = await changeState((state) => {
    assertBundleNotHeld(state);
    state.backendJob = job;
    state.upload.status = "key_envelope_sent";
    state.upload.manifest = manifest ?? state.upload.manifest;
    state.bundle = null;
    state.currentMessage = "Remote bundle extracted; temporary local key material was removed.";
  });
  // Comes after the state change: if the bundle is still held, the assertion throws and the key
  // stays.
  await removePendingDataKey(project);
  return snapshot;
}

import { asRecord, readRecord } from "@orvane/forgebay-core/read-value";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { createKeyEnvelope } from "../upload/create-key-envelope.ts";
import { readCommittedManifest, readJobPhase, requireInitJob } from "../upload/init-job.ts";
import { createInitJobCalls, type InitJobService } from "../upload/init-job-service.ts";
import { readPendingDataKey } from "../upload/pending-data-key.ts";
import type { DecryptKeyRequest, Sent } from "./requests.ts";

/** Sends a machine the key of its bundle, encrypted for that machine alone. Can be repeated. */
export function createSendDecryptKeyEnvelope({ controlPlaneClient }: { controlPlaneClient: InitJobService }) {
  return async function sendDecryptKeyEnvelope(
    context: LocalPrepContext,
    request: Sent<DecryptKeyRequest>,
  ): Promise<DesktopLocalPrepSnapshot> {
    const state = await context.loadState();
    const knownJob = requireInitJob(state?.backendJob);
    const { jobId } = knownJob;
    const remotePublicKey = asRecord(request.remotePublicKey) ?? asRecord(knownJob.remoteDecryptPublicKey);
    if (!remotePublicKey) throw new Error("Remote decrypt public key is not available.");
    const dataKey = await readPendingDataKey(context.project, readCommittedManifest(knownJob));
    const envelope = createKeyEnvelope({ dataKey, jobId, remotePublicKey });
    const call = createInitJobCalls({ ...context, controlPlaneClient });
    const answer = await call("commitDesktopInitDecryptKeyEnvelope", { jobId, envelope });
    const job = requireInitJob(readRecord(answer).job);
    return context.changeState((state) => {
      state.phase = readJobPhase(job);
      state.backendJob = job;
      state.upload.status = "key_envelope_sent";
      state.upload.manifest = readCommittedManifest(job) ?? state.upload.manifest;
      state.currentMessage = "Decrypt key envelope sent.";
    });
  };
}

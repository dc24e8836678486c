import { generateKeyPairSync, randomUUID } from "node:crypto";
import { DESKTOP_INIT_WORKFLOW_STEPS } from "@orvane/forgebay-core/init-contract/phases";
import type { InitJob } from "../model/model.ts";
import type { Store } from "../model/store.ts";
import type { ObjectStorage } from "../storage/object-storage.ts";

const PHASES = [...new Set<string>(DESKTOP_INIT_WORKFLOW_STEPS.map(({ phase }) => phase)), "complete"];

/** Takes jobs through the phases after their bundle was committed, at the model's pace. No machine opens the bundle yet. */
export function createInitWorkflow(store: Store, storage: ObjectStorage): { close(): void } {
  const timers = new Map<string, NodeJS.Timeout>();
  const stopWatching = store.watch(schedule);
  schedule();

  return {
    close() {
      stopWatching();
      for (const timer of timers.values()) clearTimeout(timer);
    },
  };

  function schedule(): void {
    const { initJobs, initStepMs } = store.model;
    for (const job of initJobs) {
      if (initStepMs === null || timers.has(job.jobId) || !findNextPhase(job)) continue;
      const { phase } = job;
      const step = () => {
        timers.delete(job.jobId);
        // Someone else may have moved or held the job meanwhile.
        if (job.phase === phase && store.model.initStepMs !== null) store.change(() => advance(job));
        else schedule();
      };
      timers.set(job.jobId, setTimeout(step, initStepMs).unref());
    }
  }

  function advance(job: InitJob): void {
    job.phase = findNextPhase(job)!;
    if (job.phase === "complete" || job.phase === "destroyed") job.status = job.phase;
    if (job.phase === "awaiting_decrypt_key_envelope") job.remoteDecryptPublicKey ??= createPublicKey();
    if (job.phase === "launching_setup_thread") job.uploadManifest!.encryption.keyEnvelopeStatus = "extracted";
    if (job.phase !== "launching_setup_thread" && job.phase !== "destroyed") return;
    for (const upload of store.model.uploads) if (upload.bundle?.jobId === job.jobId) storage.remove(upload);
  }
}

/** None while the job waits for the client, or has come to an end. */
function findNextPhase({ phase, uploadManifest, keyEnvelope }: InitJob): string | undefined {
  if (phase === "destroying") return "destroyed";
  if (!uploadManifest || (phase === "awaiting_decrypt_key_envelope" && !keyEnvelope)) return undefined;
  return PHASES.includes(phase) ? PHASES[PHASES.indexOf(phase) + 1] : undefined;
}

/** Of the machine, which would keep the private half. */
function createPublicKey(): { id: string; publicKeyBase64: string } {
  const { publicKey } = generateKeyPairSync("x25519");
  const raw = publicKey.export({ type: "spki", format: "der" }).subarray(-32);
  return { id: `key_${randomUUID()}`, publicKeyBase64: raw.toString("base64") };
}

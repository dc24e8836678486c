import { generateKeyPairSync, randomUUID } from "node:crypto";
import { DESKTOP_INIT_WORKFLOW_STEPS } from "@orvane/forgebay-core/init-contract/phases";
import type { InitJob } from "../model/model.ts";
import type { Store } from "../model/store.ts";
import type { ObjectStorage } from "../storage/object-storage.ts";
import { enterInitPhase } from "./enter-init-phase.ts";

const PHASES = [...new Set<string>(DESKTOP_INIT_WORKFLOW_STEPS.map(({ phase }) => phase)), "complete"];

/** Takes committed jobs through their remaining phases without a machine. Each phase lasts the model's `initStepMs`. */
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
      if (initStepMs == null || timers.has(job.jobId) || !findNextPhase(job)) continue;
      const { phase } = job;
      const step = () => {
        timers.delete(job.jobId);
        // Meanwhile, the job may have changed its phase, or all jobs may have been paused.
        if (job.phase === phase && store.model.initStepMs != null) store.change(() => advance(job));
        else schedule();
      };
      timers.set(job.jobId, setTimeout(step, initStepMs).unref());
    }
  }

  function advance(job: InitJob): void {
    enterInitPhase(job, findNextPhase(job)!, { storage, store });
    if (job.phase === "awaiting_decrypt_key_envelope") job.remoteDecryptPublicKey ??= createPublicKey();
  }
}

/** Returns undefined while the job waits for the client, and after its end. */
function findNextPhase({ phase, uploadManifest, keyEnvelope }: InitJob): string | undefined {
  if (phase === "destroying") return "destroyed";
  if (!uploadManifest || (phase === "awaiting_decrypt_key_envelope" && !keyEnvelope)) return undefined;
  return PHASES.includes(phase) ? PHASES[PHASES.indexOf(phase) + 1] : undefined;
}

/** Stands in for a machine's public key. There is no machine to keep the private half. */
function createPublicKey(): { id: string; publicKeyBase64: string } {
  const { publicKey } = generateKeyPairSync("x25519");
  const raw = publicKey.export({ type: "spki", format: "der" }).subarray(-32);
  return { id: `key_${randomUUID()}`, publicKeyBase64: raw.toString("base64") };
}

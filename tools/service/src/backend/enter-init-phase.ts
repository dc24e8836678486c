import type { InitJob } from "../model/model.ts";
import type { Store } from "../model/store.ts";
import type { ObjectStorage } from "../storage/object-storage.ts";

/**
 * Moves a job to another phase. Removes its bundle from storage once nobody needs it. Call it inside `store.change`.
 */
export function enterInitPhase(
  job: InitJob,
  phase: string,
  { storage, store }: { storage: ObjectStorage; store: Store },
): void {
  job.phase = phase;
  if (phase === "complete" || phase === "destroyed") job.status = phase;
  if (phase === "launching_setup_thread") job.uploadManifest!.encryption.keyEnvelopeStatus = "extracted";
  if (phase !== "launching_setup_thread" && phase !== "destroyed") return;
  for (const upload of store.model.uploads) if (upload.bundle?.jobId === job.jobId) storage.remove(upload);
}

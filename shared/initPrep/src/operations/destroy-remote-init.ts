import { quoteAnswer } from "@orvane/forgebay-core/quote-answer";
import { asRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";
import { delay } from "@orvane/forgebay-core/time-limit";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import { readInitJob } from "../upload/init-job.ts";
import type { CallInitJobService } from "../upload/init-job-service.ts";
import { abortUncommittedMultipartUploadFromState } from "../upload/multipart/abort-multipart-upload.ts";
import type { InitJobRequest, Sent } from "./requests.ts";

const REMOTE_DESTROY_POLL_INTERVAL_MS = 1_000;
const REMOTE_DESTROY_TIMEOUT_MS = 120_000;

/**
 * Has the service end a project's job and delete everything that the job made, and waits for that. Prefers the job in
 * the state to the one that a page sends.
 */
export async function destroyRemoteInit(
  call: CallInitJobService,
  { request, state }: { request: Sent<InitJobRequest>; state: DesktopLocalPrepState | null },
): Promise<void> {
  await abortUncommittedMultipartUploadFromState(call, state);
  const job = readInitJob(state?.backendJob) ?? readInitJob(request.backendJob);
  if (!job) return;
  const { jobId } = job;
  const { destroyed } = readRecord(await call("destroyDesktopInitAndStartOver", { jobId }));
  if (destroyed !== false) await waitForRemoteDestroyCompletion(call, jobId);
}

async function waitForRemoteDestroyCompletion(call: CallInitJobService, jobId: string): Promise<void> {
  // Not `Date.now()`, which jumps when the system clock is set.
  const deadline = performance.now() + REMOTE_DESTROY_TIMEOUT_MS;
  for (;;) {
    const job = asRecord(readRecord(await call("fetchDesktopInitJobProgress", { jobId })).job);
    if (!job) return;
    if (job.cleanupStatus === "failed") {
      throw new Error(
        quoteAnswer(readText(readRecord(job.lastError).message)) || "Desktop init remote cleanup failed.",
      );
    }
    if (job.status === "destroyed" || job.phase === "destroyed") return;
    if (performance.now() >= deadline) throw new Error("Timed out waiting for desktop init remote cleanup.");
    await delay(REMOTE_DESTROY_POLL_INTERVAL_MS);
  }
}

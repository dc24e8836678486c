import { isDesktopInitPhase } from "@orvane/forgebay-core/init-contract/phases";
import { asRecord, type JsonRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";
import type { LocalPrepPhase } from "../state/local-prep-state.ts";
import type { DesktopInitUploadManifest } from "../state/upload-manifest.ts";

/** The service's job for a project's machine, as the service describes it. The state stores it whole. */
export type DesktopInitJob = Readonly<JsonRecord> & { jobId: string };

/** The job in an answer of the service, or in a request of a page. */
export function readInitJob(value: unknown): DesktopInitJob | null {
  const job = asRecord(value);
  const jobId = readText(job?.jobId);
  return jobId ? { ...job, jobId } : null;
}

export function requireInitJob(value: unknown): DesktopInitJob {
  const job = readInitJob(value);
  if (!job) throw new Error("Desktop init job state is missing.");
  return job;
}

/** Newer services may have phases that this client doesn't know. Those count as provisioning. */
export function readJobPhase({ phase }: DesktopInitJob): LocalPrepPhase {
  const name = readText(phase);
  return isDesktopInitPhase(name) ? name : "remote_provisioning";
}

/** The manifest of the bundle that was committed to the job; null before that. */
export function readCommittedManifest({ uploadManifest }: Readonly<JsonRecord>): DesktopInitUploadManifest | null {
  return asRecord(uploadManifest) as DesktopInitUploadManifest | null;
}

export function isWaitingForBundle({ phase, status }: DesktopInitJob): boolean {
  return phase === "awaiting_bundle_upload" && status === "waiting_for_desktop";
}

export function readKeyEnvelopeStatus(manifest: unknown): string {
  return readText(readRecord(readRecord(manifest).encryption).keyEnvelopeStatus);
}

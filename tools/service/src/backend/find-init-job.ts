import { isFilledText } from "@orvane/forgebay-core/read-value";
import type { InitJob } from "../model/model.ts";
import { BackendError, type CallContext, type FunctionArguments, requireViewer } from "./backend-function.ts";

/** The arguments by which the client identifies a job. */
export const JOB_ARGUMENTS = { jobId: isFilledText, projectFingerprint: isFilledText, projectId: isFilledText };

/** The viewer's job with the given id and project. Other accounts' jobs count as missing. */
export function findInitJob(context: CallContext, args: FunctionArguments): InitJob | undefined {
  const viewer = requireViewer(context);
  return context.model.initJobs.find(
    (job) =>
      job.ownerId === viewer.id &&
      job.jobId === args.jobId &&
      job.projectId === args.projectId &&
      job.projectFingerprint === args.projectFingerprint,
  );
}

export function requireInitJob(context: CallContext, args: FunctionArguments): InitJob {
  const job = findInitJob(context, args);
  if (!job) throw new BackendError("This setup no longer exists.");
  return job;
}

/** Returns the job if it waits for a bundle, and otherwise throws. */
export function requireWaitingJob(context: CallContext, args: FunctionArguments): InitJob {
  const job = requireInitJob(context, args);
  if (job.phase !== "awaiting_bundle_upload" || job.status !== "waiting_for_desktop") {
    throw new BackendError("This setup is not waiting for a bundle.");
  }
  return job;
}

/** A job as its owner gets to see it. */
export function describeInitJob(job: InitJob | undefined): Omit<InitJob, "keyEnvelope" | "ownerId"> | null {
  if (!job) return null;
  const { ownerId, keyEnvelope, ...described } = job;
  return described;
}

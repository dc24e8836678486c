import { randomUUID } from "node:crypto";
import type { InitJob } from "../../model/model.ts";
import {
  BackendError,
  type BackendFunctions,
  type CallContext,
  type FunctionArguments,
  mutation,
  query,
  requireViewer,
  textArgument,
} from "../backend-function.ts";

/** The jobs that turn a local project into a machine. */
export const initJobFunctions: BackendFunctions = {
  "projectInitJobs:preflightProjectForViewer": query((context, args) => {
    const viewer = requireViewer(context);
    const machines = context.model.machines.filter((machine) => machine.ownerId === viewer.id);
    const entry = (machine: (typeof machines)[number] | undefined) =>
      machine
        ? { alias: machine.alias, initStatus: machine.initStatus, projectFingerprint: machine.project.fingerprint }
        : null;
    const job = context.model.initJobs.find(
      ({ ownerId, projectFingerprint }) => ownerId === viewer.id && projectFingerprint === args.projectFingerprint,
    );
    return {
      project: entry(machines.find(({ project }) => project.fingerprint === args.projectFingerprint)),
      alias: entry(machines.find(({ alias }) => alias === args.alias)),
      job: job ?? null,
      jobPhase: job?.phase ?? null,
    };
  }),

  "projectInitJobs:startOrResumeForViewer": mutation((context, args) => {
    const viewer = requireViewer(context);
    const projectFingerprint = textArgument(args, "projectFingerprint");
    const known = context.model.initJobs.find(
      (job) => job.ownerId === viewer.id && job.projectFingerprint === projectFingerprint && job.phase !== "destroyed",
    );
    if (known) return { job: known };
    const job: InitJob = {
      jobId: `job_${randomUUID()}`,
      ownerId: viewer.id,
      alias: textArgument(args, "alias"),
      projectId: textArgument(args, "projectId"),
      projectFingerprint,
      phase: "awaiting_bundle_upload",
      status: "waiting_for_desktop",
      resourceConfigKey: typeof args.resourceConfigKey === "string" ? args.resourceConfigKey : null,
    };
    context.model.initJobs.push(job);
    return { job };
  }),

  "projectInitJobs:commitUploadForViewer": mutation((context, args) => {
    const job = requireJob(context, args);
    job.uploadManifest = args.manifest as Record<string, unknown>;
    job.phase = "awaiting_decrypt_key_envelope";
    job.status = "remote_active";
    return { job };
  }),

  "projectInitJobs:commitDecryptKeyEnvelopeForViewer": mutation((context, args) => {
    const job = requireJob(context, args);
    job.keyEnvelope = args.envelope;
    job.phase = "downloading_bundle_to_box";
    return { job };
  }),

  "projectInitJobs:getProgressForViewer": query((context, args) => ({ job: findJob(context, args) ?? null })),

  "projectInitJobs:destroyStartOverForViewer": mutation((context, args) => {
    const job = findJob(context, args);
    if (!job) return { destroyed: false };
    job.phase = "destroyed";
    job.status = "destroyed";
    return { destroyed: true };
  }),

  "projectInitJobs:retryRecoverableFailureForViewer": mutation((context, args) => {
    const job = requireJob(context, args);
    if (job.phase === "failed_recoverable") {
      job.phase = "remote_provisioning";
      job.status = "remote_active";
    }
    return { job };
  }),

  "projectInitJobs:getMarkerRepairStateForViewer": query((context, args) => {
    const job = findJob(context, args) ?? null;
    return { repairable: job?.phase === "complete", job };
  }),
};

function findJob(context: CallContext, args: FunctionArguments): InitJob | undefined {
  const viewer = requireViewer(context);
  return context.model.initJobs.find((job) => job.ownerId === viewer.id && job.jobId === args.jobId);
}

function requireJob(context: CallContext, args: FunctionArguments): InitJob {
  const job = findJob(context, args);
  if (!job) throw new BackendError("This setup no longer exists.");
  return job;
}

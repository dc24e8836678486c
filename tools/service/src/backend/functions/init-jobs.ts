/*
 * Takes a project from its first registration to the point where a remote machine can unpack it,
 * by moving one job record through its phases. Starting creates a job that waits for a bundle,
 * committing the upload moves it to provisioning, and committing the key envelope lets the
 * download begin. The other functions report on the job, retry it after a recoverable failure or
 * mark it for destruction. Each answer describes the job as it then stands, except for starting
 * over, which only tells whether destruction began.
 */
import { randomUUID } from "node:crypto";
import { isFilledText, isRecord, isText, readRecord } from "@orvane/forgebay-core/read-value";
import { isBoolean, optional, orNull } from "../../find-mismatch.ts";
import type { InitJob } from "../../model/model.ts";
import {
  BackendError,
  type BackendFunctions,
  mutation,
  query,
  requireArguments,
  requireViewer,
} from "../backend-function.ts";
import { expectKeyEnvelope, expectUploadManifest } from "../expected-records.ts";
import { describeInitJob, findInitJob, JOB_ARGUMENTS, requireInitJob, requireWaitingJob } from "../find-init-job.ts";

/** How the client describes a folder that is to become a machine's project. */
const PROJECT = {
  alias: isFilledText,
  origin: orNull(isFilledText),
  normalizedOrigin: orNull(isFilledText),
  projectFingerprint: isFilledText,
  projectId: isFilledText,
  repoRoot: isFilledText,
  selectedAgents: { codex: isBoolean, claudeCode: isBoolean },
};
const NEW_JOB = {
  ...PROJECT,
  forkStartupScript: isText,
  repoFolderName: isFilledText,
  resourceConfigKey: optional(isFilledText),
  managedGithubAccess: optional(isRecord),
  projectConfigurationInput: optional(isRecord),
  setupThreadModelChoice: optional(isRecord),
};

/** The jobs that turn a local project into a machine. */
export const initJobFunctions: BackendFunctions = {
  "projectInitJobs:preflightProjectForViewer": query(PROJECT, (context, args) => {
    const viewer = requireViewer(context);
    const machines = context.model.machines.filter((machine) => machine.ownerId === viewer.id);
    // Cuts a machine down to the fields the client compares, or gives null if there is none. The
    // project and the alias are looked up separately, so the two entries may describe different
    // machines.
    const entry = (machine: (typeof machines)[number] | undefined) =>
      machine
        ? { alias: machine.alias, initStatus: machine.initStatus, projectFingerprint: machine.project.fingerprint }
        : null;
    // Takes the latest job for this fingerprint, even a destroyed one, whereas
    // startOrResumeForViewer passes over destroyed jobs.
    const job = context.model.initJobs.findLast(
      ({ ownerId, projectFingerprint }) => ownerId === viewer.id && projectFingerprint === args.projectFingerprint,
    );
    return {
      project: entry(machines.find(({ project }) => project.fingerprint === args.projectFingerprint)),
      alias: entry(machines.find(({ alias }) => alias === args.alias)),
      job: describeInitJob(job),
      jobPhase: job?.phase ?? null,
    };
  }),

  "projectInitJobs:startOrResumeForViewer": mutation(NEW_JOB, (context, args) => {
    const { alias, projectFingerprint, projectId, resourceConfigKey = null } = args;
    const viewer = requireViewer(context);
    // The viewer and the fingerprint identify a job, so starting twice returns the first one
    // unchanged, even if the alias differs. A job that is still "destroying" counts as known too,
    // and a new one can start only once the phase is "destroyed".
    const known = context.model.initJobs.find(
      (job) => job.ownerId === viewer.id && job.projectFingerprint === projectFingerprint && job.phase !== "destroyed",
    );
    if (known) return { job: describeInitJob(known) };
    const job: InitJob = {
      jobId: `job_${randomUUID()}`,
      ownerId: viewer.id,
      alias,
      projectId,
      projectFingerprint,
      phase: "awaiting_bundle_upload",
      status: "waiting_for_desktop",
      resourceConfigKey,
    };
    context.model.initJobs.push(job);
    return { job: describeInitJob(job) };
  }),

  "projectInitJobs:commitUploadForViewer": mutation({ ...JOB_ARGUMENTS, manifest: isRecord }, (context, args) => {
    const sessionId = readSessionId(args.manifest);
    const known = requireInitJob(context, args);
    // A client that missed the response commits again, and gets the same job.
    if (known.uploadManifest && readSessionId(known.uploadManifest) === sessionId) {
      return { job: describeInitJob(known) };
    }
    // The repeat has to be answered before this point, because the first commit already moved the
    // job out of its waiting phase.
    const job = requireWaitingJob(context, args);
    // Both ids must match, so an upload made for another job can't be committed to this one.
    const upload = context.model.uploads.find(
      (each) => each.sessionId === sessionId && each.bundle?.jobId === job.jobId,
    );
    if (!upload?.isComplete) throw new BackendError("The bundle has not been uploaded.");
    // The declared arguments only ask for some record. The full check depends on the job and its
    // upload, so it runs here, before anything on the job changes.
    requireArguments(args, { ...JOB_ARGUMENTS, manifest: expectUploadManifest(job, upload) });
    // The job keeps a copy of its own, as the key envelope step later writes into the stored
    // manifest.
    job.uploadManifest = structuredClone(args.manifest) as InitJob["uploadManifest"];
    job.phase = "remote_provisioning";
    job.status = "remote_active";
    return { job: describeInitJob(job) };
  }),

  "projectInitJobs:commitDecryptKeyEnvelopeForViewer": mutation(
    { ...JOB_ARGUMENTS, envelope: isRecord },
    (context, args) => {
      const job = requireInitJob(context, args);
      const { remoteDecryptPublicKey: publicKey, uploadManifest } = job;
      // A key can be sent once the remote side has published its public key, and until the
      // envelope is marked as extracted. Before that mark, a further envelope replaces the earlier
      // one.
      if (!publicKey || uploadManifest?.encryption.keyEnvelopeStatus === "extracted") {
        throw new BackendError("This setup is not waiting for a key.");
      }
      const { envelope } = args;
      requireArguments(args, { ...JOB_ARGUMENTS, envelope: expectKeyEnvelope(job, envelope) });
      job.keyEnvelope = envelope;
      // uploadManifest is the job's own object, so this updates the stored manifest in place.
      Object.assign(uploadManifest!.encryption, {
        keyEnvelopeStatus: "envelope_committed",
        remotePublicKeyId: publicKey.id,
        envelopeSha256: envelope.envelopeSha256,
      });
      // Only a job that waits for the envelope moves on. Sending one again in a later phase must
      // not set the job back.
      if (job.phase === "awaiting_decrypt_key_envelope") job.phase = "downloading_bundle_to_box";
      return { job: describeInitJob(job) };
    },
  ),

  "projectInitJobs:getProgressForViewer": query(JOB_ARGUMENTS, (context, args) => ({
    job: describeInitJob(findInitJob(context, args)),
  })),

  "projectInitJobs:destroyStartOverForViewer": mutation(JOB_ARGUMENTS, (context, args) => {
    const job = findInitJob(context, args);
    if (!job || job.phase === "destroyed") return { destroyed: false };
    // A page that doesn't know of the machine yet still offers to start over, which would delete the machine's commits.
    const hasMachine = context.model.machines.some(({ instanceId }) => instanceId === job.providerState?.instanceId);
    if (hasMachine) throw new BackendError("This project has a machine already.");
    // The job stays in the list as "destroying". Nothing in this function sets the final
    // "destroyed" phase.
    job.phase = "destroying";
    job.status = "destroying";
    return { destroyed: true };
  }),

  "projectInitJobs:retryRecoverableFailureForViewer": mutation(JOB_ARGUMENTS, (context, args) => {
    const job = requireInitJob(context, args);
    // In any other phase the job is returned untouched, so a repeated retry does no harm to a job
    // that is already running.
    if (job.phase === "failed_recoverable") {
      job.phase = "remote_provisioning";
      job.status = "remote_active";
      delete job.lastError;
    }
    return { job: describeInitJob(job) };
  }),

  "projectInitJobs:getMarkerRepairStateForViewer": query(JOB_ARGUMENTS, (context, args) => {
    const job = findInitJob(context, args);
    // A missing job is not repairable, and neither is one in any phase but "complete".
    return { repairable: job?.phase === "complete", job: describeInitJob(job) };
  }),
};

/**
 * The session id sits one level down, at manifest.object.uploadSessionId. The commit uses it to
 * recognise a repeat and to find the upload.
 */
function readSessionId(manifest: unknown): unknown {
  return readRecord(readRecord(manifest).object).uploadSessionId;
}

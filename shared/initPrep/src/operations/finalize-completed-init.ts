import { isRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { assertBundleNotHeld } from "../state/clear-prepared-bundle.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { writeRepoMarker } from "../state/repo-marker.ts";
import { cleanupTemporaryLocalFiles } from "../upload/cleanup-temporary-local-files.ts";
import { type DesktopInitJob, readCommittedManifest, readInitJob, requireInitJob } from "../upload/init-job.ts";
import { type CallInitJobService, createInitJobCalls, type InitJobService } from "../upload/init-job-service.ts";
import type { InitJobRequest, Sent } from "./requests.ts";

/** Ends a project's init once its machine is set up: tells other programs about the machine and deletes the bundle. */
export function createFinalizeCompletedInit({ controlPlaneClient }: { controlPlaneClient: InitJobService }) {
  return async function finalizeCompletedInit(
    context: LocalPrepContext,
    { backendJob }: Sent<InitJobRequest>,
  ): Promise<DesktopLocalPrepSnapshot> {
    const state = await context.requireState();
    const known = requireInitJob(isRecord(backendJob) ? backendJob : state.backendJob);
    if (known.phase !== "complete" && known.status !== "complete") {
      return context.changeState((state) => {
        state.backendJob = known;
        state.currentMessage = "Waiting for desktop setup to finish.";
      });
    }
    const call = createInitJobCalls({ ...context, controlPlaneClient });
    const { job, repaired } = await repairLocalMarker(context, { call, job: known });
    await context.changeState((state) => {
      assertBundleNotHeld(state);
      state.bundle = null;
    });
    // Before the phase changes: if the client ends here, the project still counts as unfinished and is opened again.
    await cleanupTemporaryLocalFiles(context.project);
    const snapshot = await context.changeState((state) => {
      state.phase = "complete";
      state.backendJob = job;
      state.upload.status = "key_envelope_sent";
      state.upload.manifest = readCommittedManifest(job) ?? state.upload.manifest;
      state.currentMessage = repaired
        ? "Project setup is complete and local metadata was updated."
        : "Project setup is complete.";
      state.latestError = null;
    });
    return context.emit({ ...snapshot, localMarkerRepair: repaired ? "repaired" : "skipped" });
  };
}

/** Writes the marker by which other programs find the project's machine, if the service says so. */
async function repairLocalMarker(
  { project, repo, requireState }: LocalPrepContext,
  { call, job: known }: { call: CallInitJobService; job: DesktopInitJob },
): Promise<{ job: DesktopInitJob; repaired: boolean }> {
  const answer = readRecord(await call("fetchDesktopInitMarkerRepairState", { jobId: known.jobId }));
  const job = readInitJob(answer.job) ?? known;
  if (answer.repairable !== true) return { job, repaired: false };
  const { canonicalWorkdir, instanceId, providerInstanceId } = readRecord(job.providerState);
  const alias = readText(job.alias) || repo.alias;
  // Throws if the project has meanwhile been deleted with its machine: nothing would remove a marker written now.
  await requireState();
  await writeRepoMarker({
    ...project,
    fingerprint: repo.fingerprint,
    canonical: readText(providerInstanceId) || readText(instanceId) || alias,
    canonicalWorkdir: readText(canonicalWorkdir) || `~/${repo.alias}`,
    alias,
    computeProvider: "e2b",
  });
  return { job, repaired: true };
}

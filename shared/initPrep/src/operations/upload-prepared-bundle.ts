import { isObject } from "@orvane/forgebay-core/read-value";
import { isServiceRefusal } from "@orvane/forgebay-core/service-refusal";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { type ReportRecoverableError, reportRecoverableErrorBestEffort } from "../context/report-recoverable-error.ts";
import { isDesktopSetupReviewApproved } from "../plan/setup-review-state.ts";
import { holdPreparedBundle } from "../state/clear-prepared-bundle.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import type { PreparedBundleRecord } from "../state/prepared-bundle.ts";
import { normalizeSelectedAgents } from "../state/request-values.ts";
import type { BundleUpload } from "../upload/bundle-upload.ts";
import { commitPreviouslyUploadedBundle } from "../upload/commit-upload.ts";
import { createInitJobCalls, type InitJobService } from "../upload/init-job-service.ts";
import { showConfirmedBytes } from "../upload/multipart/completed-parts.ts";
import {
  canResumeMultipartUpload,
  resumeMultipartBundleUpload,
} from "../upload/multipart/resume-multipart-bundle-upload.ts";
import { UPLOAD_TIMING, type UploadTiming } from "../upload/transport/upload-timing.ts";
import { uploadNewBundle } from "../upload/upload-new-bundle.ts";
import type { AgentsRequest, Sent } from "./requests.ts";

const NOT_PREPARED = "Finalize the bundle before uploading it.";

export interface UploadDeps {
  controlPlaneClient: InitJobService;
  reportRecoverableError: ReportRecoverableError;
  uploadTiming?: UploadTiming;
}

/** Brings a prepared bundle to the service, which then makes the machine. Goes on where an earlier upload ended. */
export function createUploadPreparedBundle({
  controlPlaneClient,
  reportRecoverableError,
  uploadTiming: timing = UPLOAD_TIMING,
}: UploadDeps) {
  return async function uploadPreparedBundle(
    context: LocalPrepContext,
    request: Sent<AgentsRequest>,
  ): Promise<DesktopLocalPrepSnapshot> {
    const selectedAgents = normalizeSelectedAgents(request.selectedAgents);
    return context.trackWork({ operation: "upload_bundle", selectedAgents, canBeStopped: true }, ({ signal }) => {
      const call = createInitJobCalls({ ...context, controlPlaneClient, signal });
      const upload: BundleUpload = { ...context, call, selectedAgents, signal, timing };
      return context.recordFailure(showFailedUpload, async () => {
        const state = await context.loadState();
        const bundle = requireUploadableBundle(state);
        return holdPreparedBundle(bundle, () => continueOrBegin(upload, state!));
      });
    });
  };

  function showFailedUpload(state: DesktopLocalPrepState): void {
    const { latestError } = state;
    state.phase = "failed_recoverable";
    state.currentMessage = latestError?.userMessage ?? "Bundle upload needs attention.";
    if (latestError) state.recoverableErrors.push(latestError);
    showConfirmedBytes(state.upload);
    reportRecoverableErrorBestEffort(reportRecoverableError, "upload_bundle", state);
  }
}

function requireUploadableBundle(state: DesktopLocalPrepState | null): PreparedBundleRecord {
  if (!state?.bundle) throw new Error(NOT_PREPARED);
  const { bundle, repoSshSetup, setupReviewState } = state;
  if (!setupReviewState || !isDesktopSetupReviewApproved(setupReviewState)) {
    throw new Error("Approve the setup review before uploading a bundle.");
  }
  if (repoSshSetup?.status === "enabled" && repoSshSetup.localVerificationStatus !== "verified") {
    throw new Error("Verify repo SSH access or skip repo SSH setup before uploading.");
  }
  return bundle;
}

async function continueOrBegin(upload: BundleUpload, state: DesktopLocalPrepState): Promise<DesktopLocalPrepSnapshot> {
  try {
    return (await continueUpload(upload, state)) ?? (await uploadNewBundle(upload));
  } catch (error) {
    if (isRefused(error)) {
      await upload.changeState((state) => {
        state.upload.wasRefused = true;
      });
    }
    throw error;
  }
}

/** Null when a new upload has to begin. */
async function continueUpload(
  upload: BundleUpload,
  state: DesktopLocalPrepState,
): Promise<DesktopLocalPrepSnapshot | null> {
  const { status, wasRefused } = state.upload;
  try {
    if (status === "uploaded") return await commitPreviouslyUploadedBundle(upload);
    return (await canResumeMultipartUpload({ ...upload, state })) ? await resumeMultipartBundleUpload(upload) : null;
  } catch (error) {
    // Only a second refusal starts a new upload, which can take hours: the first may be a passing fault of the service.
    if (wasRefused && isRefused(error)) return null;
    throw error;
  }
}

/** Whether trying again is pointless: storage may have lost the upload, or hold something other than what was sent. */
function isRefused(error: unknown): boolean {
  return isServiceRefusal(error) || (isObject(error) && error.statusCode === 404);
}

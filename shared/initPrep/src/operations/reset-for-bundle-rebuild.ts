import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { isDesktopSetupReviewApproved } from "../plan/setup-review-state.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { normalizeSelectedAgents } from "../state/request-values.ts";
import { createUploadState } from "../state/upload-progress.ts";
import { cleanupTemporaryLocalFiles } from "../upload/cleanup-temporary-local-files.ts";
import { createInitJobCalls, type InitJobService } from "../upload/init-job-service.ts";
import { destroyRemoteInit } from "./destroy-remote-init.ts";
import type { GiveUpRequest, Sent } from "./requests.ts";

/**
 * Takes a project back to its approved review, and deletes its job, its bundle and the bundle's key. With
 * `isRepoSshRepair`, its Git access counts as failed.
 */
export function createResetForBundleRebuild({
  controlPlaneClient,
  isRepoSshRepair = false,
}: {
  controlPlaneClient: InitJobService;
  isRepoSshRepair?: boolean;
}) {
  return async function resetForBundleRebuild(
    context: LocalPrepContext,
    request: Sent<GiveUpRequest>,
  ): Promise<DesktopLocalPrepSnapshot> {
    const selectedAgents = normalizeSelectedAgents(request.selectedAgents);
    return context.trackWork({ operation: "prepare_bundle", selectedAgents }, async () => {
      const state = await context.requireState();
      if (!state.setupReviewState || !isDesktopSetupReviewApproved(state.setupReviewState)) {
        throw new Error("Approve the setup review before rebuilding the bundle.");
      }
      if (isRepoSshRepair && state.repoSshSetup?.status !== "enabled") {
        throw new Error("Repo SSH setup is not enabled for Git access repair.");
      }
      await destroyRemoteInit(createInitJobCalls({ ...context, controlPlaneClient }), { request, state });
      const snapshot = await context.changeState((state) => {
        state.phase = "awaiting_setup_review";
        state.selectedAgents = selectedAgents;
        state.upload = createUploadState();
        state.bundle = null;
        state.backendJob = null;
        state.warnings = [];
        state.latestError = null;
        state.currentMessage = "Ready to rebuild bundle contents.";
        if (state.repoSshSetup?.status !== "enabled") return;
        const localVerificationStatus = isRepoSshRepair ? "failed" : "pending";
        state.repoSshSetup = { ...state.repoSshSetup, localVerificationStatus, privateKeyBundlePath: null };
        state.currentMessage = isRepoSshRepair
          ? "Git access needs to be verified again."
          : "Reverify Git access before rebuilding the bundle.";
      });
      await cleanupTemporaryLocalFiles(context.project);
      return snapshot;
    });
  };
}

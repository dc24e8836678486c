import {
  resolveDesktopInitEnvStagingDir,
  resolveDesktopInitScanLogDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { isRecord, type JsonRecord } from "@orvane/forgebay-core/read-value";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { buildExplicitSetupFilePlan, type ExplicitSetupFile } from "../plan/build-explicit-setup-file-plan.ts";
import { createDesktopSetupReviewState } from "../plan/create-desktop-setup-review-state.ts";
import { resolveSetupArtifactSource } from "../plan/setup-artifact-source.ts";
import { writeDesktopLocalCodexSetupPlan } from "../plan/setup-plan-files.ts";
import type { SetupReviewState } from "../plan/setup-review-state.ts";
import { buildReviewSectionStatusesFromScanState } from "../scans/refresh-setup-review.ts";
import {
  assertUploadNotCommitted,
  clearPreparedBundleAfterBundleAffectingChange,
} from "../state/clear-prepared-bundle.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";

/** Replaces the setup files found so far with those that the caller names. Nothing in the client calls it now. */
export async function setExplicitSetupFiles(
  context: LocalPrepContext,
  { files }: Readonly<JsonRecord>,
): Promise<DesktopLocalPrepSnapshot> {
  const { changeState, loadState, project } = context;
  if (!Array.isArray(files) || !files.every(isRecord)) throw new Error("Setup files are required.");
  assertCanSelectFiles(await loadState());
  const projectLayout = await context.claimLayout();
  return changeState(async (state) => {
    const { setupPlan: known } = assertCanSelectFiles(state);
    const setupPlan = await buildExplicitSetupFilePlan({
      files: files as unknown as ExplicitSetupFile[],
      homeDir: project.homeDir,
      projectRoot: projectLayout.projectRoot,
      resolveSource: resolveSetupArtifactSource,
      setupPlan: known,
      stagingDir: resolveDesktopInitEnvStagingDir(project),
    });
    const setupPlanPath = await writeDesktopLocalCodexSetupPlan({ ...project, setupPlan });
    clearPreparedBundleAfterBundleAffectingChange(state, "setup file selection");
    state.userEnvFiles = setupPlan.envFiles;
    state.setupPlanPath = setupPlanPath;
    state.setupReviewState = createDesktopSetupReviewState({
      scanLogDir: resolveDesktopInitScanLogDir(project),
      sectionStatuses: buildReviewSectionStatusesFromScanState(state.scanState),
      setupPlan,
      setupPlanPath,
    });
  });
}

function assertCanSelectFiles(state: DesktopLocalPrepState | null): SetupReviewState {
  if (!state?.setupReviewState) throw new Error("Run setup discovery before selecting files.");
  assertUploadNotCommitted(state, "setup files");
  return state.setupReviewState;
}

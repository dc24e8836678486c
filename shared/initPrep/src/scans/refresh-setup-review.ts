/*
 * Rebuilds the setup plan and its review from the outputs of the finished scans. The data goes
 * from the scan outputs through a merge with the previous plan and the enrichment of env and shell
 * files to a plan on disk, and from there into the state. Helpers decide which sections a batch of
 * scans touches and translate the status of each scan into that of its sections.
 */
import { isDeepStrictEqual } from "node:util";
import {
  type DesktopInitProject,
  resolveDesktopInitScanLogDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import {
  DESKTOP_INIT_SCAN_CATEGORY_BY_SECTION,
  DESKTOP_INIT_SETUP_REVIEW_SECTIONS,
  type DesktopInitScanCategory,
  type DesktopInitSetupReviewSection,
} from "@orvane/forgebay-core/init-contract/scans";
import { createDesktopSetupReviewState } from "../plan/create-desktop-setup-review-state.ts";
import { enrichSetupPlanEnvFiles } from "../plan/enrich-setup-plan-env-files.ts";
import { enrichSetupPlanShellRcFiles } from "../plan/enrich-setup-plan-shell-rc-files.ts";
import { mergeSetupPlanForRescan } from "../plan/merge-setup-plan-for-rescan.ts";
import { mergeDesktopLocalCodexScanOutputs } from "../plan/merge-setup-scans.ts";
import { readFileNotes } from "../plan/read-file-notes.ts";
import { identifyReviewedFiles } from "../plan/reviewed-files.ts";
import {
  readAvailableDesktopLocalCodexScanOutputs,
  writeDesktopLocalCodexSetupPlan,
} from "../plan/setup-plan-files.ts";
import { getSetupReviewSectionsForScanCategories } from "../plan/setup-review-rescan.ts";
import type { SetupReviewSectionResult } from "../plan/setup-review-state.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import type { DesktopLocalPrepState, LocalPrepScanRow, LocalPrepScanState } from "../state/local-prep-state.ts";
import { areInitialScanCategoriesResolved, listScanCategories } from "../state/scan-rows.ts";

/**
 * Brings the review in line with the scans and with the person's own env files. Call it within `changeState`.
 *
 * Only the named sections take what the scans have found, each once its scan has ended: until then, and if it fails,
 * they show what was there before. The others stay as the person left them.
 */
export async function refreshSetupReviewStateFromScans({
  planVersion,
  project,
  projectLayout,
  sections = [],
  state,
}: {
  planVersion?: number;
  project: DesktopInitProject;
  projectLayout: DesktopProjectLayout;
  /**
   * With none, no section is renewed by scans, but the env files are still brought up to date.
   */
  sections?: readonly DesktopInitSetupReviewSection[];
  state: DesktopLocalPrepState;
}): Promise<void> {
  // `known` is the review before this call. It is missing the first time, and is needed until the
  // end to carry over what the person did.
  const { scanFocus, scanState, setupReviewState: known, userEnvFiles } = state;
  const completed = listScanCategories(scanState, "reviewable");
  const scanOutputs = await readAvailableDesktopLocalCodexScanOutputs({ ...project, scanCategories: completed });
  // Narrower than `sections`: if "databases" is named while its scan is still rescanning, its
  // findings aren't merged, yet the section below does take the new status.
  const renewed = sections.filter((section) => completed.includes(DESKTOP_INIT_SCAN_CATEGORY_BY_SECTION[section]));
  let setupPlan = mergeSetupPlanForRescan({
    nextPlan: mergeDesktopLocalCodexScanOutputs({ scanOutputs }),
    previousPlan: known?.setupPlan,
    rescanSections: renewed,
  });
  // Runs on every call, because the person's own env files can change without a scan.
  setupPlan = await enrichSetupPlanEnvFiles({ ...project, projectLayout, setupPlan, userEnvFiles });
  // Needed for the first plan and for new findings only; otherwise the merged plan goes on without
  // this step.
  if (!known || renewed.includes("external_config")) {
    const externalConfigScanState = scanState.external_config;
    setupPlan = await enrichSetupPlanShellRcFiles({
      ...project,
      externalConfigScanState,
      projectLayout,
      scanFocus,
      setupPlan,
    });
  }
  const setupPlanPath = await writeDesktopLocalCodexSetupPlan({ ...project, setupPlan });

  // A given version number wins over the known one, so a refresh without a number keeps the
  // current version.
  const review = createDesktopSetupReviewState({
    fileNotes: await readFileNotes({ homeDir: project.homeDir, projectLayout, setupPlan }),
    planVersion: planVersion ?? known?.planVersion,
    scanLogDir: resolveDesktopInitScanLogDir(project),
    sectionStatuses: buildReviewSectionStatusesFromScanState(scanState),
    setupPlan,
    setupPlanPath,
  });
  // Compares contents, since the plan is built anew each time and its objects are never the same
  // ones.
  const hasOtherEnvFiles = !isDeepStrictEqual(known?.setupPlan.envFiles, setupPlan.envFiles);
  // The state is assigned only from here on, after every await. If reading or writing fails above,
  // these fields keep their old values, and the path never names a plan that wasn't written.
  state.setupPlanPath = setupPlanPath;
  state.reviewedFiles = identifyReviewedFiles({
    homeDir: project.homeDir,
    known: state.reviewedFiles,
    projectLayout,
    setupPlan,
  });
  // A later refresh takes everything from the new review except the person's drafts, the open
  // feedback box and the sections that this call doesn't concern.
  state.setupReviewState = known
    ? {
        ...review,
        agentInstructionsDraft: known.agentInstructionsDraft,
        globalFeedbackDraft: known.globalFeedbackDraft,
        globalFeedbackOpen: known.globalFeedbackOpen,
        sections: review.sections.map((fresh) => {
          const { section } = fresh;
          // Changed env files renew their section even when no scan named it. A section that the
          // old review lacks falls back to the fresh one.
          if (sections.includes(section) || (section === "env_files" && hasOtherEnvFiles)) return fresh;
          return known.sections.find((other) => other.section === section) ?? fresh;
        }),
      }
    : review;
}

/**
 * The review sections that these scans update. Until every scan has ended once, that is all sections, so that a file
 * found by two scans is listed once.
 */
export function findScannedSections(
  scanState: LocalPrepScanState,
  scanCategories: readonly DesktopInitScanCategory[],
): readonly DesktopInitSetupReviewSection[] {
  return areInitialScanCategoriesResolved(scanState)
    ? getSetupReviewSectionsForScanCategories(scanCategories)
    : DESKTOP_INIT_SETUP_REVIEW_SECTIONS;
}

/**
 * The `satisfies` clause makes the type check fail if a scan status has no counterpart here.
 */
const SECTION_STATUSES = {
  queued: "pending_scan",
  running: "running",
  reviewable: "reviewable",
  rescanning: "rescanning",
  failed: "failed",
} as const satisfies Record<LocalPrepScanRow["status"], SetupReviewSectionResult["status"]>;

/**
 * Sections fed by the same scan category get the same status. Only "reviewable" counts as fully
 * completed, so a scan that is being repeated doesn't.
 */
export function buildReviewSectionStatusesFromScanState(scanState: LocalPrepScanState) {
  const statuses = DESKTOP_INIT_SETUP_REVIEW_SECTIONS.map((section): [string, SetupReviewSectionResult] => {
    // Without an error, the three texts become null and `errorRetryable` false. With one, the
    // message meant for the person goes before the general message.
    const { error, status } = scanState[DESKTOP_INIT_SCAN_CATEGORY_BY_SECTION[section]];
    return [
      section,
      {
        status: SECTION_STATUSES[status],
        scanFullyCompleted: status === "reviewable",
        errorMessage: error?.userMessage ?? error?.message ?? null,
        errorCode: error?.code ?? null,
        errorReason: error?.reason ?? null,
        errorRetryable: error?.retryable === true,
      },
    ];
  });
  return Object.fromEntries(statuses);
}

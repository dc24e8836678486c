import { DESKTOP_INIT_CONTRACT_VERSION } from "@orvane/forgebay-core/init-contract/contract-version";
import {
  DESKTOP_INIT_SCAN_CATEGORY_BY_SECTION,
  DESKTOP_INIT_SETUP_REVIEW_SECTIONS,
  type DesktopInitSetupReviewSection,
} from "@orvane/forgebay-core/init-contract/scans";
import { describeReviewItems } from "./describe-review-items.ts";
import type { FileNotes } from "./read-file-notes.ts";
import type { SetupPlan } from "./setup-plan.ts";
import type {
  SetupReviewItem,
  SetupReviewSection,
  SetupReviewSectionResult,
  SetupReviewState,
} from "./setup-review-state.ts";

const SECTION_TITLES: Readonly<Record<DesktopInitSetupReviewSection, string>> = {
  env_files: "Env files",
  secret_files: "Secret files",
  external_config: "External config",
  extra_artifacts: "Extra artifacts",
  databases: "Databases",
  app_entrypoints: "App entrypoints",
  services: "Services",
};

export interface SetupReviewStart {
  setupPlan: SetupPlan;
  agentInstructionsDraft?: string;
  fileNotes?: FileNotes;
  planVersion?: number;
  scanLogDir?: string | null;
  /** A section that isn't named counts as completely scanned. */
  sectionStatuses?: Partial<Record<DesktopInitSetupReviewSection, Partial<SetupReviewSectionResult>>>;
  setupPlanPath?: string | null;
  updatedAt?: string;
}

/** Begins a review of a plan in which nothing is approved yet. */
export function createDesktopSetupReviewState({
  setupPlan,
  agentInstructionsDraft = setupPlan.agentInstructions ?? "",
  fileNotes,
  planVersion = 1,
  scanLogDir = null,
  sectionStatuses = {},
  setupPlanPath = null,
  updatedAt = new Date().toISOString(),
}: SetupReviewStart): SetupReviewState {
  return {
    version: DESKTOP_INIT_CONTRACT_VERSION,
    planVersion,
    setupPlanPath,
    scanLogDir,
    setupPlan,
    sections: DESKTOP_INIT_SETUP_REVIEW_SECTIONS.map((section) =>
      createSection(section, describeReviewItems(section, setupPlan, fileNotes), sectionStatuses[section]),
    ),
    agentInstructionsDraft,
    globalFeedbackDraft: "",
    globalFeedbackOpen: false,
    updatedAt,
  };
}

function createSection(
  section: DesktopInitSetupReviewSection,
  items: SetupReviewItem[],
  {
    status = "reviewable",
    scanFullyCompleted = true,
    errorMessage = null,
    errorCode = null,
    errorReason = null,
    errorRetryable = false,
  }: Partial<SetupReviewSectionResult> = {},
): SetupReviewSection {
  const warnings = items.flatMap(({ warning }) => warning ?? []);
  if (status === "reviewable" && !scanFullyCompleted) warnings.push("Scan output is incomplete.");
  return {
    section,
    title: SECTION_TITLES[section],
    scanCategory: DESKTOP_INIT_SCAN_CATEGORY_BY_SECTION[section],
    status,
    scanFullyCompleted,
    items,
    warnings,
    feedbackDraft: "",
    feedbackOpen: false,
    approvedAt: null,
    errorMessage,
    errorCode,
    errorReason,
    errorRetryable,
  };
}

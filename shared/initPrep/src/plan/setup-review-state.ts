import type { DESKTOP_INIT_CONTRACT_VERSION } from "@orvane/forgebay-core/init-contract/contract-version";
import type { DesktopInitScanCategory, DesktopInitSetupReviewSection } from "@orvane/forgebay-core/init-contract/scans";
import type { SetupPlan } from "./setup-plan.ts";

/** What the person goes through before a bundle is made. Pages show it, edit it and send it back. */
export interface SetupReviewState {
  version: typeof DESKTOP_INIT_CONTRACT_VERSION;
  /** Starts at 1 and rises with each rescan. */
  planVersion: number;
  setupPlanPath: string | null;
  scanLogDir: string | null;
  setupPlan: SetupPlan;
  sections: SetupReviewSection[];
  agentInstructionsDraft: string;
  globalFeedbackDraft: string;
  globalFeedbackOpen: boolean;
  updatedAt: string;
}

export interface SetupReviewSection extends SetupReviewSectionResult {
  section: DesktopInitSetupReviewSection;
  title: string;
  scanCategory: DesktopInitScanCategory;
  items: SetupReviewItem[];
  warnings: string[];
  feedbackDraft: string;
  feedbackOpen: boolean;
  approvedAt: string | null;
}

/** The result of the section's scan. */
export interface SetupReviewSectionResult {
  /** Only pages set "approved". */
  status: "pending_scan" | "running" | "reviewable" | "rescanning" | "failed" | "approved";
  scanFullyCompleted: boolean;
  errorMessage: string | null;
  errorCode: string | null;
  errorReason: string | null;
  errorRetryable: boolean;
}

export interface SetupReviewItem {
  /** Unique in the review. */
  id: string;
  section: DesktopInitSetupReviewSection;
  /** Which of the plan's lists it comes from, and its index there. */
  source: SetupReviewItemSource;
  sourceIndex: number;
  title: string;
  subtitle: string | null;
  detailLines: string[];
  /** Whether it travels unless the person decides otherwise. */
  included: boolean;
  warning: string | null;
}

/** The fields that differ between the kinds of items. Empty details aren't shown. */
export interface ItemDescription {
  /** Takes the place of the index in the item's id. */
  key?: string;
  title: string;
  subtitle: string | null;
  details: readonly (string | null | undefined)[];
  included?: boolean;
  warning?: string | null;
}

export type SetupReviewItemSource =
  | "env_file"
  | "secret_file"
  | "external_dependency"
  | "external_config"
  | "extra_artifact"
  | "database_copy"
  | "app_entrypoint"
  | "background_service";

export function isDesktopSetupReviewApproved({ sections }: Pick<SetupReviewState, "sections">): boolean {
  return sections.every(isSectionApproved);
}

function isSectionApproved({ items, scanFullyCompleted, section, status, warnings }: SetupReviewSection): boolean {
  if (status === "approved") return true;
  // Most projects have no database: then there is nothing to approve.
  const isEmpty = items.length === 0 && warnings.length === 0 && scanFullyCompleted;
  return section === "databases" && status === "reviewable" && isEmpty;
}

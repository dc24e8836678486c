import {
  DESKTOP_INIT_SETUP_REVIEW_SECTIONS,
  type DesktopInitSetupReviewSection,
} from "@orvane/forgebay-core/init-contract/scans";
import type { SetupPlan } from "./setup-plan.ts";

/** Takes the lists of some sections from a newer plan. All else stays, such as the person's instructions for agents. */
export function mergeSetupPlanForRescan({
  nextPlan,
  previousPlan,
  rescanSections,
}: {
  nextPlan: SetupPlan;
  previousPlan?: SetupPlan;
  rescanSections: readonly DesktopInitSetupReviewSection[];
}): SetupPlan {
  if (!previousPlan || rescanSections.length === DESKTOP_INIT_SETUP_REVIEW_SECTIONS.length) return nextPlan;
  const planOf = (section: DesktopInitSetupReviewSection) =>
    rescanSections.includes(section) ? nextPlan : previousPlan;
  const externalConfig = planOf("external_config");
  return {
    ...previousPlan,
    schemaVersion: nextPlan.schemaVersion,
    envFiles: planOf("env_files").envFiles,
    secretFiles: planOf("secret_files").secretFiles,
    extraArtifacts: planOf("extra_artifacts").extraArtifacts,
    externalDependencies: externalConfig.externalDependencies,
    externalConfigs: externalConfig.externalConfigs,
    databaseCopies: planOf("databases").databaseCopies,
    services: {
      appEntrypoints: planOf("app_entrypoints").services.appEntrypoints,
      backgroundServices: planOf("services").services.backgroundServices,
    },
  };
}

import { homedir } from "node:os";
import {
  type DesktopInitProject,
  resolveDesktopInitEnvStagingDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import {
  DESKTOP_INIT_SCAN_CATEGORIES,
  DESKTOP_INIT_SCAN_CATEGORY_BY_SECTION,
  type DesktopInitScanCategory,
  type DesktopInitSetupReviewSection,
} from "@orvane/forgebay-core/init-contract/scans";
import { locateDatabases } from "../databases/locate-databases.ts";
import { pruneEditableSetupFilesByKind } from "../plan/editable-setup-files.ts";
import { pruneEnvStagingFilesExcept } from "../plan/enrich-setup-plan-env-files.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import { markScanCategories } from "../state/scan-rows.ts";
import { refreshSetupReviewStateFromScans } from "./refresh-setup-review.ts";
import type { ScanStatusUpdate } from "./scan-runner.ts";

export interface ScannedReview {
  /** The sections that show what these scans find. */
  sections: readonly DesktopInitSetupReviewSection[];
  /** The version number that the plan gets with these findings. If missing, the number stays. */
  planVersion?: number;
}

/** Applies the status updates of scans to a project's state, and their findings to its review. */
export async function followScans({
  planVersion,
  project,
  projectLayout,
  scanEnv,
  sections,
  startedAt,
  state,
  updates,
}: ScannedReview & {
  project: DesktopInitProject;
  projectLayout: DesktopProjectLayout;
  scanEnv: NodeJS.ProcessEnv;
  startedAt: number;
  state: DesktopLocalPrepState;
  updates: readonly [DesktopInitScanCategory, ScanStatusUpdate][];
}): Promise<void> {
  const { scanState, userEnvFiles = [] } = state;
  const before = { ...scanState };
  for (const [category, update] of updates) markScanCategories(scanState, [category], update);
  // Ignores updates that only bring a progress message, as most do.
  const changed = DESKTOP_INIT_SCAN_CATEGORIES.filter(
    (category) =>
      scanState[category].status !== before[category].status || scanState[category].error !== before[category].error,
  );
  if (changed.length === 0) return;

  const renewed = sections.filter((section) => {
    const category = DESKTOP_INIT_SCAN_CATEGORY_BY_SECTION[section];
    return changed.includes(category) && scanState[category].status === "reviewable";
  });
  // New findings get new copies of their files. Copies that the person has edited since the scans began stay.
  const copies = { stagingDir: resolveDesktopInitEnvStagingDir(project), writtenBefore: startedAt };
  if (renewed.includes("env_files")) {
    const keepIds = userEnvFiles.map(({ id }) => id);
    await pruneEnvStagingFilesExcept({ ...copies, envStagingDir: copies.stagingDir, keepIds });
  }
  if (renewed.includes("external_config")) await pruneEditableSetupFilesByKind({ ...copies, kind: "shell_rc" });
  await refreshSetupReviewStateFromScans({ planVersion, project, projectLayout, sections, state });
  if (renewed.includes("databases")) {
    state.reviewedDatabases = await locateDatabases({
      candidates: state.setupReviewState!.setupPlan.databaseCopies,
      databaseEnv: scanEnv,
      homeDir: project.homeDir ?? homedir(),
      repoRoot: projectLayout.projectRoot,
    });
  }
}

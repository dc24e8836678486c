import { homedir } from "node:os";
import {
  resolveDesktopInitScanLogDir,
  resolveDesktopInitScanOutputPath,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { DESKTOP_INIT_SCAN_CATEGORIES, type DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";
import { ensurePrivateFolder } from "@orvane/forgebay-core/private-file";
import type { LocalScanRequest, LocalScanResult } from "@orvane/init-prep/operations/scan-runner";
import { mergeDesktopLocalCodexScanOutputs } from "@orvane/init-prep/plan/merge-setup-scans";
import {
  readAvailableDesktopLocalCodexScanOutputs,
  writeDesktopLocalCodexSetupPlan,
} from "@orvane/init-prep/plan/setup-plan-files";
import { normalizeDesktopInitScanFocus } from "@orvane/init-prep/state/request-values";
import { ensureManagedCodexLauncher } from "../managed-codex/ensure-managed-codex-launcher.ts";
import { runCategoryScanWithImmediateTransportRetry } from "./category/run-category-scan-with-immediate-transport-retry.ts";
import { isDesktopLocalScanStoppedError } from "./desktop-local-scan-stopped-error.ts";
import { prepareDesktopLocalScanProxyCodexHome } from "./execution/prepare-desktop-local-scan-proxy-codex-home.ts";
import { publishFailedScanUpdate, toDesktopLocalCodexScanRedactedError } from "./publish-failed-scan-update.ts";
import { resolvePackagedCodexAssetPaths } from "./resolve-packaged-codex-asset-paths.ts";
import { runDesktopLocalScanTasks } from "./run-desktop-local-scan-tasks.ts";
import {
  isDesktopLocalCodexScanIncompleteError,
  isDesktopLocalCodexScanTransportInterruptedError,
  throwIfAborted,
} from "./scan-errors.ts";
import { buildDesktopSetupReviewSectionStatusesFromScanSummary } from "./section-statuses-from-scan-summary.ts";

/**
 * Runs the wanted scans of a project side by side, and makes a setup plan of what the completed ones found. Rejects when a
 * scan failed in a way that another try doesn't mend.
 */
export async function runDesktopLocalCodexScans({
  accountScope = null,
  autoRetryTransportInterruptions = false,
  codexAuthHome = "",
  ensureManagedCodexLauncherImpl = ensureManagedCodexLauncher,
  feedbackByCategory = {},
  homeDir = homedir(),
  isPackaged = false,
  onCodexInstallingChange: onInstallingChange,
  onScanUpdate,
  preserveInterruptedFailuresWithoutCompleted = false,
  projectId,
  projectRepoRelPaths = [],
  projectRootIsGitRepo = true,
  proxyOptions = null,
  registerActiveRetryHandler,
  repoRoot,
  resumeThreadStatesByCategory = {},
  scanCategories = DESKTOP_INIT_SCAN_CATEGORIES,
  scanEnv = process.env,
  scanFocus: wantedFocus,
  selectedProjectRootEntryRelPaths = [],
  signal = null,
}: LocalScanRequest & {
  ensureManagedCodexLauncherImpl?: typeof ensureManagedCodexLauncher;
}): Promise<LocalScanResult> {
  throwIfAborted(signal);
  const scanFocus = normalizeDesktopInitScanFocus(wantedFocus);
  const categories = DESKTOP_INIT_SCAN_CATEGORIES.filter((category) => scanCategories.includes(category));
  const project = { accountScope, homeDir, projectId };
  const place = { accountScope, homeDir, isPackaged };
  const outputPathOf = (category: DesktopInitScanCategory) =>
    resolveDesktopInitScanOutputPath({ ...project, category });

  const assetPaths = await resolvePackagedCodexAssetPaths();
  const logDir = await ensurePrivateFolder(resolveDesktopInitScanLogDir(project));
  const codexHome = proxyOptions
    ? await prepareDesktopLocalScanProxyCodexHome({ ...place, proxyOptions, repoRoot })
    : codexAuthHome.trim();
  if (!codexHome) throw new Error("Desktop setup scans require a managed Codex auth home.");
  const managedCodexEntryPath = categories.length
    ? await ensureManagedCodexLauncherImpl({ ...place, onInstallingChange, signal }).catch((error) => {
        throwIfAborted(signal);
        throw error;
      })
    : null;
  throwIfAborted(signal);

  const { completed, failed } = await runDesktopLocalScanTasks({
    categories,
    registerActiveRetryHandler,
    signal,
    isRetryableFailure: ({ error }) =>
      isDesktopLocalCodexScanTransportInterruptedError(error) || isDesktopLocalScanStoppedError(error),
    runCategory: (category, attemptSignal, isRetry) =>
      runCategoryScanWithImmediateTransportRetry({
        assetPaths,
        autoRetryTransportInterruptions: autoRetryTransportInterruptions && !isRetry,
        category,
        codexAuthHome: codexHome,
        feedback: feedbackByCategory[category],
        logDir,
        managedCodexEntryPath,
        onScanUpdate,
        outputPath: outputPathOf(category),
        projectId,
        projectRepoRelPaths,
        projectRootIsGitRepo,
        proxyOptions,
        repoRoot,
        resumeThread: resumeThreadStatesByCategory[category],
        scanEnv,
        scanFocus,
        selectedProjectRootEntryRelPaths,
        signal: attemptSignal,
      }),
    publishFailure: (category, error) => {
      const outputPath = outputPathOf(category);
      return publishFailedScanUpdate({
        category,
        codexHome: null,
        error,
        executionPath: null,
        onScanUpdate,
        outputPath,
      });
    },
    publishRetry: async (category) => {
      const outputPath = outputPathOf(category);
      await onScanUpdate?.(category, { status: "rescanning", outputPath, latestMessage: null, error: null });
    },
  });
  throwIfAborted(signal);

  const keepsInterrupted = completed.length > 0 || preserveInterruptedFailuresWithoutCompleted;
  const final = failed.find(({ error }) => !isResult(error, keepsInterrupted));
  if (final) throw final.error;
  const failedScanCategories = failed.map(({ category, error }) => ({
    category,
    error: toDesktopLocalCodexScanRedactedError(error),
  }));

  // What other scans once found is the caller's to add.
  const completedCategories = completed.map(({ category }) => category);
  const scanOutputs = await readAvailableDesktopLocalCodexScanOutputs({
    ...project,
    scanCategories: completedCategories,
  });
  const setupPlan = mergeDesktopLocalCodexScanOutputs({ scanOutputs });
  return {
    failedScanCategories,
    scanOutputs,
    setupPlan,
    setupPlanPath: await writeDesktopLocalCodexSetupPlan({ ...project, setupPlan }),
    sectionStatuses: buildDesktopSetupReviewSectionStatusesFromScanSummary({ failedScanCategories, scanOutputs }),
  };
}

/** Whether people can go on with the other scans and repeat this one. */
function isResult(error: unknown, keepsInterrupted: boolean): boolean {
  return (
    isDesktopLocalScanStoppedError(error) ||
    isDesktopLocalCodexScanIncompleteError(error) ||
    (keepsInterrupted && isDesktopLocalCodexScanTransportInterruptedError(error))
  );
}

/*
 * Prepares what the scans of a batch share, then leaves their parallel run to
 * runDesktopLocalScanTasks. The preparation goes step by step: asset paths, log folder, Codex
 * home, launcher and git environment. If one of these steps fails, the call rejects before a scan
 * has started. Progress goes out through `onScanUpdate` and findings go to the output files, so
 * the returned value holds only the failed categories.
 */
import { homedir } from "node:os";
import {
  resolveDesktopInitScanLogDir,
  resolveDesktopInitScanOutputPath,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { DESKTOP_INIT_SCAN_CATEGORIES, type DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";
import { ensurePrivateFolder } from "@orvane/forgebay-core/private-file";
import { buildInspectionEnvironment } from "@orvane/init-prep/git/inspection-git";
import type { LocalScanRequest, LocalScanResult } from "@orvane/init-prep/scans/scan-runner";
import { normalizeDesktopInitScanFocus } from "@orvane/init-prep/state/request-values";
import { ensureManagedCodexLauncher } from "../managed-codex/ensure-managed-codex-launcher.ts";
import { runCategoryScanWithImmediateTransportRetry } from "./category/run-category-scan-with-immediate-transport-retry.ts";
import { isDesktopLocalScanStoppedError } from "./desktop-local-scan-stopped-error.ts";
import { prepareDesktopLocalScanProxyCodexHome } from "./execution/prepare-desktop-local-scan-proxy-codex-home.ts";
import { listFailedScanCategories } from "./list-failed-scan-categories.ts";
import { publishFailedScanUpdate } from "./publish-failed-scan-update.ts";
import { resolvePackagedCodexAssetPaths } from "./resolve-packaged-codex-asset-paths.ts";
import { runDesktopLocalScanTasks } from "./run-desktop-local-scan-tasks.ts";
import { isDesktopLocalCodexScanTransportInterruptedError, throwIfAborted } from "./scan-errors.ts";

/** Runs the requested scans of a project in parallel. Each writes its result to a file. */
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
  /**
   * Lets a test supply a launcher path without installing the CLI.
   */
  ensureManagedCodexLauncherImpl?: typeof ensureManagedCodexLauncher;
}): Promise<LocalScanResult> {
  // The abort is checked here, after the preparation and after the scans. Each check throws an
  // AbortError with the message of the signal's reason.
  throwIfAborted(signal);
  const scanFocus = normalizeDesktopInitScanFocus(wantedFocus);
  // Filters the known list and not the request, which drops duplicates and unknown names and fixes
  // the order. For example, services, databases, services, unknown becomes just databases and
  // services, in the order of the known list.
  const categories = DESKTOP_INIT_SCAN_CATEGORIES.filter((category) => scanCategories.includes(category));
  const project = { accountScope, homeDir, projectId };
  const place = { accountScope, homeDir, isPackaged };
  // Scans, failure updates and retry updates all take their path from here, so they name the same
  // file for a category.
  const outputPathOf = (category: DesktopInitScanCategory) =>
    resolveDesktopInitScanOutputPath({ ...project, category });

  const assetPaths = await resolvePackagedCodexAssetPaths();
  const logDir = await ensurePrivateFolder(resolveDesktopInitScanLogDir(project));
  // With proxy options, a home is prepared for this project and `codexAuthHome` is ignored.
  // Without them the given home is used, trimmed, so " " becomes "" and fails the next check.
  const codexHome = proxyOptions
    ? await prepareDesktopLocalScanProxyCodexHome({ ...place, proxyOptions, repoRoot })
    : codexAuthHome.trim();
  // Applies to an empty batch too, because it comes before the number of categories is looked at.
  if (!codexHome) throw new Error("Desktop setup scans require a managed Codex auth home.");
  // An empty batch needs no CLI, so nothing is installed and the path stays null. If the
  // installation fails while the signal is aborted, the caller gets the abort error and not the
  // installer's.
  const managedCodexEntryPath = categories.length
    ? await ensureManagedCodexLauncherImpl({ ...place, onInstallingChange, signal }).catch((error) => {
        throwIfAborted(signal);
        throw error;
      })
    : null;
  // The CLI itself runs git in the project, outside its sandbox. With this environment, git starts no program that the
  // project names.
  const guardedEnv = await buildInspectionEnvironment(repoRoot, scanEnv);
  // The step before takes no signal, so an abort during it is noticed here, before a scan can
  // start.
  throwIfAborted(signal);

  const tasks = await runDesktopLocalScanTasks({
    categories,
    registerActiveRetryHandler,
    signal,
    // Decides what the user may retry during the batch. A scan with an incomplete or unusable
    // answer matches neither check, so a request to retry it is refused.
    isRetryableFailure: ({ error }) =>
      isDesktopLocalCodexScanTransportInterruptedError(error) || isDesktopLocalScanStoppedError(error),
    // The automatic repeat is meant for first attempts. A retry that the user asked for runs with
    // it switched off, so another interruption is reported without a further repeat.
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
        scanEnv: guardedEnv,
        scanFocus,
        selectedProjectRootEntryRelPaths,
        signal: attemptSignal,
      }),
    // Called for a failed attempt unless the batch signal has aborted. If it rejects, the whole
    // batch ends.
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
    // Awaited before the new attempt starts, so "rescanning" is reported ahead of the attempt's
    // own "running".
    publishRetry: async (category) => {
      const outputPath = outputPathOf(category);
      await onScanUpdate?.(category, { status: "rescanning", outputPath, latestMessage: null, error: null });
    },
  });
  // The signal may abort after the last scan has ended. The caller then still gets an abort error
  // and no result.
  throwIfAborted(signal);

  // This step can also throw: if both of two scans were interrupted, the batch fails unless the
  // flag is set. If one of the two completed, the other is simply listed.
  return { failedScanCategories: listFailedScanCategories({ ...tasks, preserveInterruptedFailuresWithoutCompleted }) };
}

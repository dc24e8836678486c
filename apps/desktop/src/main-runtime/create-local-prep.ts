import { createManagedPostgresDumpToolResolver } from "@orvane/init-prep/databases/create-managed-postgres-dump-tool-resolver";
import { createDesktopLocalPrepService } from "@orvane/init-prep/operations/create-local-prep-service";
import type { CrashReporter } from "../foundation/crash-reporter.ts";
import { resolveManagedCodexAuthHomeDir } from "../managed-codex/managed-codex-paths.ts";
import type { Platform } from "../platform/platform.ts";
import { reportLocalPrepError } from "../projects/report-local-prep-error.ts";
import { resolvePostgresToolsDir } from "../projects/resolve-postgres-tools-dir.ts";
import { createDesktopLocalScanExecutionPreparer } from "../scans/execution/create-desktop-local-scan-execution-preparer.ts";
import { storeRenewedCodexAuth } from "../scans/execution/store-renewed-codex-auth.ts";
import { runDesktopLocalCodexScans } from "../scans/run-desktop-local-codex-scans.ts";
import type { WindowAccess } from "../windows/window-access.ts";
import type { Accounts } from "./create-accounts.ts";

export interface LocalPrepDeps extends Pick<WindowAccess, "getWindowRuntime" | "sendMainWindowEvent"> {
  accounts: Pick<Accounts, "homeDir" | "resolveDesktopAccountScope" | "controlPlaneClient">;
  crashReports: CrashReporter;
  platform: Pick<Platform, "app">;
  prepareGit(): Promise<void>;
}

/** Prepares local projects for a machine. */
export function createLocalPrep({
  accounts: { homeDir, resolveDesktopAccountScope, controlPlaneClient },
  crashReports,
  getWindowRuntime,
  platform: { app },
  prepareGit,
  sendMainWindowEvent,
}: LocalPrepDeps) {
  const { isPackaged } = app;
  const { resourcesPath } = process;
  const resourceRoot = resolvePostgresToolsDir({ appDir: app.getAppPath(), isPackaged, resourcesPath });
  const { describeActiveLocalWork, stopLocalWork, ...operations } = createDesktopLocalPrepService({
    accountScopeProvider: resolveDesktopAccountScope,
    controlPlaneClient,
    databaseDumpToolResolver: createManagedPostgresDumpToolResolver({ resourceRoot }),
    homeDir,
    isPackaged,
    localScanRunner: (request) =>
      runDesktopLocalCodexScans(request).finally(() => void storeRenewedCodexAuth({ ...request, controlPlaneClient })),
    // Sends pages the updater's state again: they show that updates can't be installed during local work.
    onActiveLocalWorkChange: () => getWindowRuntime().broadcastDesktopUpdaterState(),
    onEvent: (snapshot) => sendMainWindowEvent("desktop-init:local-prep-snapshot", snapshot),
    reportRecoverableError: (report) => reportLocalPrepError(crashReports, report),
    prepareGit,
    prepareScanExecution: createDesktopLocalScanExecutionPreparer({
      codexAuthHomeProvider: (accountScope) => resolveManagedCodexAuthHomeDir({ accountScope, homeDir, isPackaged }),
      controlPlaneClient,
    }),
    userDataPath: app.getPath("userData"),
  });
  return {
    describeActiveLocalWork,
    stopLocalWork,
    localPrep: operations,
  };
}

/*
 * Builds the service that prepares local projects and offers its operations to pages as a bridge
 * component. Account scope, backend client and home folder come from the accounts, and the
 * database dump tools from a folder resolved for this installation. Progress flows the other way:
 * snapshots go to the main window, and a change in active work makes the window runtime broadcast
 * the updater's state.
 */
import { createManagedPostgresDumpToolResolver } from "@orvane/init-prep/databases/create-managed-postgres-dump-tool-resolver";
import { createDesktopLocalPrepService } from "@orvane/init-prep/operations/create-local-prep-service";
import type { Platform } from "../../platform/platform.ts";
import type { Accounts } from "../accounts/create-accounts.ts";
import { localPrep } from "../bridge/components/local-prep.ts";
import { builtInPart } from "../bridge/components/operation.ts";
import type { WindowAccess } from "../window-access.ts";
import { resolvePostgresToolsDir } from "./resolve-postgres-tools-dir.ts";

/**
 * The lookup that gives null is used, not the one that throws, so a change of work before there
 * are windows is passed over.
 */
export interface LocalPrepDeps extends Pick<WindowAccess, "findWindowRuntime" | "sendMainWindowEvent"> {
  accounts: Pick<Accounts, "homeDir" | "resolveDesktopAccountScope" | "serviceClient">;
  platform: Pick<Platform, "app">;
}

/** The way of a project from its folder to a machine. */
export function createLocalPrep({
  accounts,
  findWindowRuntime,
  platform: { app },
  sendMainWindowEvent,
}: LocalPrepDeps) {
  const { resourcesPath } = process;
  const resourceRoot = resolvePostgresToolsDir({
    appDir: app.getAppPath(),
    isPackaged: app.isPackaged,
    resourcesPath,
  });
  // describeActiveLocalWork is split off because it goes back to the caller and is not among the
  // operations named for the bridge.
  const { describeActiveLocalWork, ...operations } = createDesktopLocalPrepService({
    accountScopeProvider: accounts.resolveDesktopAccountScope,
    controlPlaneClient: accounts.serviceClient,
    databaseDumpToolResolver: createManagedPostgresDumpToolResolver({ resourceRoot }),
    homeDir: accounts.homeDir,
    localScanRunner: localPrep.runLocalPrepScans,
    // Pages show that updates wait.
    onActiveLocalWorkChange: () => findWindowRuntime()?.broadcastDesktopUpdaterState(),
    // A snapshot that comes before there are windows is dropped, not queued.
    onEvent: (snapshot) => sendMainWindowEvent("desktop-init:local-prep-snapshot", snapshot),
  });
  return {
    describeActiveLocalWork,
    localPrep: builtInPart(localPrep, operations, [
      "cleanupAfterRemoteExtraction",
      "finalizeCompletedInit",
      "packageAndUpload",
      "prepareBundle",
      "rescanSetupReview",
      "resetForBundleRebuild",
      "resetForRepoSshRepair",
      "retryFailedSetupScans",
      "runLocalPrep",
      "runLocalPrepScans",
      "sendDecryptKeyEnvelope",
      "setManagedGithubAccess",
      "setRepoSshSetup",
      "skipLocalPrepScans",
      "stopLocalPrepScan",
      "uploadPreparedBundle",
      "verifyRepoSshSetup",
    ]),
  };
}

import { createDesktopLocalPrepService } from "@orvane/init-prep/operations/create-local-prep-service";
import type { Accounts } from "../accounts/create-accounts.ts";
import { localPrep } from "../bridge/components/local-prep.ts";
import { builtInPart } from "../bridge/components/operation.ts";
import type { WindowAccess } from "../window-access.ts";

export interface LocalPrepDeps extends Pick<WindowAccess, "findWindowRuntime" | "sendMainWindowEvent"> {
  accounts: Pick<Accounts, "homeDir" | "resolveDesktopAccountScope" | "serviceClient">;
}

/** The way of a project from its folder to a machine. */
export function createLocalPrep({ accounts, findWindowRuntime, sendMainWindowEvent }: LocalPrepDeps) {
  const { describeActiveLocalWork, ...operations } = createDesktopLocalPrepService({
    accountScopeProvider: accounts.resolveDesktopAccountScope,
    controlPlaneClient: accounts.serviceClient,
    homeDir: accounts.homeDir,
    localScanRunner: localPrep.runLocalPrepScans,
    // Pages show that updates wait.
    onActiveLocalWorkChange: () => findWindowRuntime()?.broadcastDesktopUpdaterState(),
    onEvent: (snapshot) => sendMainWindowEvent("desktop-init:local-prep-snapshot", snapshot),
  });
  return {
    describeActiveLocalWork,
    localPrep: builtInPart(localPrep, operations, [
      "cleanupAfterRemoteExtraction",
      "finalizeCompletedInit",
      "packageAndUpload",
      "preflightDatabaseDumps",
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

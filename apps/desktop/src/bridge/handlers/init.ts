/*
 * Passes the pages' init requests to the control plane client and to the local preparation.
 * `passTo` wraps an operation so that it gets a checked copy of the request, and the operation's
 * answer or promise goes back as it is. Two requests are changed on the way: the database check
 * has its mode fixed, and adding an env file takes its path from a dialog.
 */
import { asRecord, readText } from "@orvane/forgebay-core/read-value";
import type { BridgeContext } from "../bridge-context.ts";
import { record } from "../checks.ts";
import { type InitRequest, initChannels } from "../contract/init.ts";

export function serveInit({ components, getMainWindow, pickFiles, platform, serve }: BridgeContext): void {
  // The operations are read from these objects once, while the channels are being set up, and
  // later called as plain functions. So they can't rely on `this`, and replacing one on the object
  // afterwards has no effect here.
  const { controlPlaneClient: client, localPrep } = components;

  // In `preflightDatabaseDumps`, the fixed mode has to follow the spread: a page that sends "none"
  // is then overruled with "connection". The other order would let the page's value win.
  serve(initChannels, {
    preflightProject: passTo(client.preflightDesktopInitProject),
    upsertRegistryStatus: passTo(client.upsertDesktopInitRegistryStatus),
    removeRegistryProject: passTo(client.removeDesktopInitRegistryProject),
    startOrResumeJob: passTo(client.startOrResumeDesktopInitJob),
    createUploadSession: passTo(client.createDesktopInitUploadSession),
    commitUpload: passTo(client.commitDesktopInitUpload),
    commitDecryptKeyEnvelope: passTo(client.commitDesktopInitDecryptKeyEnvelope),
    getProgress: passTo(client.fetchDesktopInitJobProgress),
    destroyStartOver: passTo(client.destroyDesktopInitAndStartOver),
    retryRecoverableFailure: passTo(client.retryDesktopInitRecoverableFailure),
    getMarkerRepairState: passTo(client.fetchDesktopInitMarkerRepairState),

    initializeLocalPrep: passTo(localPrep.initializeLocalPrep),
    runLocalPrepScans: passTo(localPrep.runLocalPrepScans),
    skipLocalPrepScans: passTo(localPrep.skipLocalPrepScans),
    runLocalPrep: passTo(localPrep.runLocalPrep),
    getLocalPrepSnapshot: passTo(localPrep.getSnapshot),
    preflightDatabaseDumps: passTo((request) =>
      localPrep.preflightDatabaseDumps({ ...request, databaseValidationMode: "connection" }),
    ),
    rescanSetupReview: passTo(localPrep.rescanSetupReview),
    retryFailedSetupScans: passTo(localPrep.retryFailedSetupScans),
    stopLocalPrepScan: passTo(localPrep.stopLocalPrepScan),
    setCopyLocalChanges: passTo(localPrep.setCopyLocalChanges),
    setProjectInstanceType: passTo(localPrep.setProjectInstanceType),
    readEnvStaging: passTo(localPrep.readEnvStagingContent),
    writeEnvStaging: passTo(localPrep.writeEnvStagingContent),
    resetEnvStaging: passTo(localPrep.resetEnvStagingContent),
    addEnvFile: passTo(addEnvFile),
    removeEnvFile: passTo(localPrep.removeEnvFile),
    setManagedGithubAccess: passTo(localPrep.setManagedGithubAccess),
    setRepoSshSetup: passTo(localPrep.setRepoSshSetup),
    verifyRepoSshSetup: passTo(localPrep.verifyRepoSshSetup),
    setGitSigningSetup: passTo(localPrep.setGitSigningSetup),
    setAgentConfigSelection: passTo(localPrep.setAgentConfigSelection),
    setAgentThreadImportSelection: passTo(localPrep.setAgentThreadImportSelection),
    recordGitSigningHostVerification: passTo(localPrep.recordGitSigningHostVerification),
    prepareBundle: passTo(localPrep.prepareBundle),
    enumerateUntrackedFileTree: passTo(localPrep.enumerateUntrackedFileTree),
    enumerateUntrackedTreeChildren: passTo(localPrep.enumerateUntrackedTreeChildren),
    resetForBundleRebuild: passTo(localPrep.resetForBundleRebuild),
    resetForRepoSshRepair: passTo(localPrep.resetForRepoSshRepair),
    uploadPreparedBundle: passTo(localPrep.uploadPreparedBundle),
    packageAndUpload: passTo(localPrep.packageAndUpload),
    sendLocalDecryptKeyEnvelope: passTo(localPrep.sendDecryptKeyEnvelope),
    cleanupAfterRemoteExtraction: passTo(localPrep.cleanupAfterRemoteExtraction),
    finalizeAfterCompletion: passTo(localPrep.finalizeCompletedInit),
    destroyLocalState: passTo(localPrep.destroyLocalState),
  });

  /** The path comes from the user's dialog alone, whatever the page sends. */
  async function addEnvFile(request: InitRequest) {
    // The dialog belongs to the focused window, or else to the main one. With neither, it gets
    // null and opens without a parent.
    const parent = platform.BrowserWindow.getFocusedWindow() ?? getMainWindow() ?? null;
    // Decides only where the dialog starts. A request without a usable `repo.repoRoot` isn't
    // refused here; the dialog then gets no `defaultPath`, because spreading a falsy value adds no
    // property.
    const projectFolder = readText(asRecord(request.repo)?.repoRoot);
    // Env files often have names that start with a dot, such as `.env`, which file dialogs may
    // hide; `showHiddenFiles` makes them selectable.
    const [sourcePath] = await pickFiles(parent, {
      title: "Add env file",
      ...(projectFolder && { defaultPath: projectFolder }),
      properties: ["openFile", "showHiddenFiles", "treatPackageAsDirectory"],
    });
    // A cancelled dialog gives an empty list, so there is no first path. The page gets an answer
    // instead of an error, and the local preparation isn't called.
    if (!sourcePath) return { cancelled: true as const };
    // `sourcePath` comes after the spread and so replaces the page's: with "/etc/shadow" in the
    // request and "/home/me/.env" chosen, the second is used.
    return localPrep.addEnvFile({ ...request, sourcePath });
  }
}

/** Checks only that the request is an object. The operation checks the fields, and answers the page. */
function passTo<Answer>(operation: (request: InitRequest) => Answer): (value: unknown) => Answer {
  // The check runs first, so the operation isn't called if the request isn't an object.
  return (value) => operation(normalizeDesktopInitRequest(value));
}

/**
 * The progress requests start with this check too, and then read their own fields from the result.
 */
export function normalizeDesktopInitRequest(value: unknown): InitRequest {
  // Copies the top level only; nested objects such as `repo` are still the caller's.
  return { ...record(value, "Invalid desktop init request.") };
}

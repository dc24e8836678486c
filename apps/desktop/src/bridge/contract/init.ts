import { event, request } from "./channel.ts";
import { asSent } from "./event-readers.ts";

/** Checked by the operation that it is for; the bridge asks only that it is a record. */
export type InitRequest = Record<string, unknown>;

/** A state of a project's local preparation. The bridge reads nothing but the project's id. */
export interface LocalPrepSnapshot {
  repo?: { projectId?: string };
  [field: string]: unknown;
}

const operation = (channel: string) => request<(request: InitRequest) => unknown>(channel, 1);
const localPrep = (channel: string) => request<(request: InitRequest) => LocalPrepSnapshot>(channel, 1);

/** Most of `desktopInit` */
export const initChannels = {
  // The service's init job
  preflightProject: operation("desktop-init:preflight-project"),
  upsertRegistryStatus: operation("desktop-init:upsert-registry-status"),
  removeRegistryProject: operation("desktop-init:remove-registry-project"),
  startOrResumeJob: operation("desktop-init:start-or-resume-job"),
  createUploadSession: operation("desktop-init:create-upload-session"),
  commitUpload: operation("desktop-init:commit-upload"),
  commitDecryptKeyEnvelope: operation("desktop-init:commit-decrypt-key-envelope"),
  getProgress: operation("desktop-init:get-progress"),
  destroyStartOver: operation("desktop-init:destroy-start-over"),
  retryRecoverableFailure: operation("desktop-init:retry-recoverable-failure"),
  getMarkerRepairState: operation("desktop-init:get-marker-repair-state"),

  // Local preparation
  initializeLocalPrep: localPrep("desktop-init:initialize-local-prep"),
  runLocalPrepScans: localPrep("desktop-init:run-local-prep-scans"),
  skipLocalPrepScans: localPrep("desktop-init:skip-local-prep-scans"),
  runLocalPrep: localPrep("desktop-init:run-local-prep"),
  getLocalPrepSnapshot: localPrep("desktop-init:get-local-prep-snapshot"),
  preflightDatabaseDumps: operation("desktop-init:preflight-database-dumps"),
  rescanSetupReview: localPrep("desktop-init:rescan-setup-review"),
  retryFailedSetupScans: localPrep("desktop-init:retry-failed-setup-scans"),
  stopLocalPrepScan: localPrep("desktop-init:stop-local-prep-scan"),
  setCopyLocalChanges: localPrep("desktop-init:set-copy-local-changes"),
  setProjectInstanceType: localPrep("desktop-init:set-project-instance-type"),
  readEnvStaging: operation("desktop-init:read-env-staging"),
  writeEnvStaging: operation("desktop-init:write-env-staging"),
  resetEnvStaging: operation("desktop-init:reset-env-staging"),
  addEnvFile: request<(request: InitRequest) => LocalPrepSnapshot | { cancelled: true }>(
    "desktop-init:add-env-file",
    1,
  ),
  removeEnvFile: localPrep("desktop-init:remove-env-file"),
  setManagedGithubAccess: localPrep("desktop-init:set-managed-github-access"),
  setRepoSshSetup: localPrep("desktop-init:set-repo-ssh-setup"),
  verifyRepoSshSetup: localPrep("desktop-init:verify-repo-ssh-setup"),
  setGitSigningSetup: localPrep("desktop-init:set-git-signing-setup"),
  setAgentConfigSelection: localPrep("desktop-init:set-agent-config-selection"),
  setAgentThreadImportSelection: localPrep("desktop-init:set-agent-thread-import-selection"),
  recordGitSigningHostVerification: localPrep("desktop-init:record-git-signing-host-verification"),
  prepareBundle: localPrep("desktop-init:prepare-bundle"),
  enumerateUntrackedFileTree: operation("desktop-init:enumerate-untracked-file-tree"),
  enumerateUntrackedTreeChildren: operation("desktop-init:enumerate-untracked-tree-children"),
  resetForBundleRebuild: localPrep("desktop-init:reset-for-bundle-rebuild"),
  resetForRepoSshRepair: localPrep("desktop-init:reset-for-repo-ssh-repair"),
  uploadPreparedBundle: localPrep("desktop-init:upload-prepared-bundle"),
  packageAndUpload: localPrep("desktop-init:package-and-upload"),
  sendLocalDecryptKeyEnvelope: localPrep("desktop-init:send-local-decrypt-key-envelope"),
  cleanupAfterRemoteExtraction: localPrep("desktop-init:cleanup-after-remote-extraction"),
  finalizeAfterCompletion: localPrep("desktop-init:finalize-after-completion"),
  destroyLocalState: localPrep("desktop-init:destroy-local-state"),
};

export const localPrepEvents = {
  snapshot: event("desktop-init:local-prep-snapshot", asSent<LocalPrepSnapshot>()),
};

/** The lines under `desktopInit.subscribeProgress`: one subscription each, told apart by an id of the page's making. */
export const initProgressChannels = {
  subscribe: request<(request: DesktopInitProgressSubscriptionRequest) => { ok: true; subscriptionId: string }>(
    "desktop-init:subscribe-progress",
    1,
  ),
  unsubscribe: request<(request: { subscriptionId: string }) => { ok: true }>("desktop-init:unsubscribe-progress", 1),
  changed: event("desktop-init:progress-changed", asSent<DesktopInitProgressEvent>()),
};

export interface DesktopInitProgressSubscriptionRequest {
  subscriptionId: string;
  jobId: string;
  projectFingerprint: string;
  projectId: string;
}

export type DesktopInitProgressEvent =
  { subscriptionId: string; progress: unknown } | { subscriptionId: string; error: string };

/*
 * Lists the channels by which a page sets up a project, in two families that each send one
 * argument. Calls for the service's job go through `initJob`, which leaves the answer unknown;
 * local preparation goes through `localPrep`, whose answer is a snapshot unless the channel names
 * another type. Snapshots also arrive as an event, without a request. Job progress has three
 * channels of its own: a page subscribes with an id, hears events that carry it, and unsubscribes
 * with it. The types bind only the compiler, as neither `request` nor `asSent` checks a value at
 * run time.
 */
import type { DatabasePreflightResult } from "@orvane/init-prep/databases/preflight-database-dump-candidates";
import type { UntrackedFileTree } from "@orvane/init-prep/local-work/untracked-file-tree";
import type { UntrackedTreeChildrenPage } from "@orvane/init-prep/local-work/untracked-tree-children";
import type {
  AgentsRequest,
  BundleRequest,
  DatabasePreflightRequest,
  DecryptKeyRequest,
  EnvFileContentRequest,
  EnvFileRequest,
  GitSigningHostRequest,
  GitSigningRequest,
  GiveUpRequest,
  InitializeRequest,
  InitJobRequest,
  InstanceTypeRequest,
  LocalChangesRequest,
  ManagedGithubRequest,
  ProjectRequest,
  RepoSshRequest,
  RescanRequest,
  RetryScansRequest,
  ScansRequest,
  SelectionRequest,
  SnapshotRequest,
  StopScanRequest,
  UntrackedFolderRequest,
  VerifyRepoSshRequest,
} from "@orvane/init-prep/operations/requests";
import type { AnyLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import { event, request } from "./channel.ts";
import { asSent } from "./event-readers.ts";

/** A request as it arrives. Pages may send anything, so each operation checks the fields that it reads. */
export type InitRequest = Record<string, unknown>;

/** The page and the service agree on request and answer; the client passes them on. */
const initJob = (channel: string) => request<(request: object) => unknown>(channel, 1);
/**
 * Makes a channel whose request has at least the fields of `ProjectRequest`; the compiler rejects
 * a type that lacks them. `localPrep<ScansRequest>` answers with a snapshot, while
 * `localPrep<EnvFileRequest, { content: string }>` answers with a `content` string. TypeScript
 * doesn't infer the remaining type arguments once one is given, so without the default for
 * `Answer` each channel would have to name the snapshot type itself. The count is 1 because the
 * signature has exactly one parameter.
 */
const localPrep = <Request extends ProjectRequest, Answer = AnyLocalPrepSnapshot>(channel: string) =>
  request<(request: Request) => Answer>(channel, 1);

/** Channels that `desktopInit` offers to the page directly. */
export const initChannels = {
  // The service's init job
  preflightProject: initJob("desktop-init:preflight-project"),
  upsertRegistryStatus: initJob("desktop-init:upsert-registry-status"),
  removeRegistryProject: initJob("desktop-init:remove-registry-project"),
  startOrResumeJob: initJob("desktop-init:start-or-resume-job"),
  createUploadSession: initJob("desktop-init:create-upload-session"),
  commitUpload: initJob("desktop-init:commit-upload"),
  commitDecryptKeyEnvelope: initJob("desktop-init:commit-decrypt-key-envelope"),
  getProgress: initJob("desktop-init:get-progress"),
  destroyStartOver: initJob("desktop-init:destroy-start-over"),
  retryRecoverableFailure: initJob("desktop-init:retry-recoverable-failure"),
  getMarkerRepairState: initJob("desktop-init:get-marker-repair-state"),

  // Local preparation
  initializeLocalPrep: localPrep<InitializeRequest>("desktop-init:initialize-local-prep"),
  runLocalPrepScans: localPrep<ScansRequest>("desktop-init:run-local-prep-scans"),
  skipLocalPrepScans: localPrep<ScansRequest>("desktop-init:skip-local-prep-scans"),
  runLocalPrep: localPrep<InitializeRequest>("desktop-init:run-local-prep"),
  getLocalPrepSnapshot: localPrep<SnapshotRequest>("desktop-init:get-local-prep-snapshot"),
  preflightDatabaseDumps: localPrep<DatabasePreflightRequest, DatabasePreflightResult>(
    "desktop-init:preflight-database-dumps",
  ),
  rescanSetupReview: localPrep<RescanRequest>("desktop-init:rescan-setup-review"),
  retryFailedSetupScans: localPrep<RetryScansRequest>("desktop-init:retry-failed-setup-scans"),
  stopLocalPrepScan: localPrep<StopScanRequest>("desktop-init:stop-local-prep-scan"),
  setCopyLocalChanges: localPrep<LocalChangesRequest>("desktop-init:set-copy-local-changes"),
  setProjectInstanceType: localPrep<InstanceTypeRequest>("desktop-init:set-project-instance-type"),
  readEnvStaging: localPrep<EnvFileRequest, { content: string }>("desktop-init:read-env-staging"),
  writeEnvStaging: localPrep<EnvFileContentRequest, { ok: true }>("desktop-init:write-env-staging"),
  resetEnvStaging: localPrep<EnvFileRequest, { content: string }>("desktop-init:reset-env-staging"),
  addEnvFile: localPrep<ProjectRequest, AnyLocalPrepSnapshot | { cancelled: true }>("desktop-init:add-env-file"),
  removeEnvFile: localPrep<EnvFileRequest>("desktop-init:remove-env-file"),
  setManagedGithubAccess: localPrep<ManagedGithubRequest>("desktop-init:set-managed-github-access"),
  setRepoSshSetup: localPrep<RepoSshRequest>("desktop-init:set-repo-ssh-setup"),
  verifyRepoSshSetup: localPrep<VerifyRepoSshRequest>("desktop-init:verify-repo-ssh-setup"),
  setGitSigningSetup: localPrep<GitSigningRequest>("desktop-init:set-git-signing-setup"),
  setAgentConfigSelection: localPrep<SelectionRequest>("desktop-init:set-agent-config-selection"),
  setAgentThreadImportSelection: localPrep<SelectionRequest>("desktop-init:set-agent-thread-import-selection"),
  recordGitSigningHostVerification: localPrep<GitSigningHostRequest>(
    "desktop-init:record-git-signing-host-verification",
  ),
  prepareBundle: localPrep<BundleRequest>("desktop-init:prepare-bundle"),
  enumerateUntrackedFileTree: localPrep<ProjectRequest, UntrackedFileTree>(
    "desktop-init:enumerate-untracked-file-tree",
  ),
  enumerateUntrackedTreeChildren: localPrep<UntrackedFolderRequest, UntrackedTreeChildrenPage>(
    "desktop-init:enumerate-untracked-tree-children",
  ),
  resetForBundleRebuild: localPrep<GiveUpRequest>("desktop-init:reset-for-bundle-rebuild"),
  resetForRepoSshRepair: localPrep<GiveUpRequest>("desktop-init:reset-for-repo-ssh-repair"),
  uploadPreparedBundle: localPrep<AgentsRequest>("desktop-init:upload-prepared-bundle"),
  packageAndUpload: localPrep<BundleRequest>("desktop-init:package-and-upload"),
  sendLocalDecryptKeyEnvelope: localPrep<DecryptKeyRequest>("desktop-init:send-local-decrypt-key-envelope"),
  cleanupAfterRemoteExtraction: localPrep<InitJobRequest>("desktop-init:cleanup-after-remote-extraction"),
  finalizeAfterCompletion: localPrep<InitJobRequest>("desktop-init:finalize-after-completion"),
  destroyLocalState: localPrep<GiveUpRequest>("desktop-init:destroy-local-state"),
};

/**
 * Delivers the same type that `localPrep` answers with by default, so a page can handle answers
 * and events in one place. Nothing is wrapped around the snapshot: whatever tells a listener which
 * project it concerns has to come from the snapshot itself.
 */
export const localPrepEvents = {
  snapshot: event("desktop-init:local-prep-snapshot", asSent<AnyLocalPrepSnapshot>()),
};

/** The channels behind `desktopInit.subscribeProgress`. The page gives each subscription an id of its own. */
export const initProgressChannels = {
  subscribe: request<(request: DesktopInitProgressSubscriptionRequest) => { ok: true; subscriptionId: string }>(
    "desktop-init:subscribe-progress",
    1,
  ),
  unsubscribe: request<(request: { subscriptionId: string }) => { ok: true }>("desktop-init:unsubscribe-progress", 1),
  changed: event("desktop-init:progress-changed", asSent<DesktopInitProgressEvent>()),
};

/**
 * The id exists before the call, so a page can listen on `changed` first and still recognise an
 * event that comes before the answer to `subscribe`. If subscriptions `a` and `b` follow the same
 * job, listeners for both hear the events of either one on the shared channel, and each has to
 * keep only those with its own id.
 */
export interface DesktopInitProgressSubscriptionRequest {
  /**
   * `unsubscribe` takes only this id, so the page has to keep it for as long as the subscription
   * lasts. Two open subscriptions with the same id couldn't be told apart, neither in their events
   * nor when one of them ends.
   */
  subscriptionId: string;
  jobId: string;
  projectFingerprint: string;
  projectId: string;
}

/**
 * Both variants have `subscriptionId`, so a listener can filter by it first. No `type` field tells
 * them apart after that; the listener has to test which property is there, for example with
 * `"error" in event`. Testing whether `progress` is truthy isn't enough, because an unknown value
 * may also be null or 0. An error sent this way is ordinary payload and doesn't reject the promise
 * of `subscribe`, so a listener that ignores this variant misses the failure.
 */
export type DesktopInitProgressEvent =
  { subscriptionId: string; progress: unknown } | { subscriptionId: string; error: string };

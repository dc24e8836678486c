import { createHash } from "node:crypto";
import { DESKTOP_INIT_CONTRACT_VERSION } from "@orvane/forgebay-core/init-contract/contract-version";
import { readText } from "@orvane/forgebay-core/read-value";
import type { RepoIdentity } from "../project/repo-identity.ts";
import type { SelectedAgents } from "../selection/remote-preflight.ts";
import { createBundleOptions } from "./bundle-options.ts";
import { describeAgentConfig, describeAgentThreads } from "./describe-agent-imports.ts";
import { createForkStartupScriptSetup } from "./fork-startup-script-setup.ts";
import { createApprovals, createInitialScanState, type DesktopLocalPrepState } from "./local-prep-state.ts";
import { normalizeOptionalProjectInstanceTypeKey } from "./request-values.ts";

/** What a page sees of a project's state. Computed whenever it is needed, and never stored. */
export interface DesktopLocalPrepSnapshot extends ReturnType<typeof createSnapshotFromState> {}

/** What a page sees of a project without a state: it wasn't started yet, or was given up. */
export type StatelessProjectSnapshot =
  ReturnType<typeof createProjectSelectionSnapshot> | ReturnType<typeof createDestroyedLocalPrepSnapshot>;

export type AnyLocalPrepSnapshot = DesktopLocalPrepSnapshot | StatelessProjectSnapshot;

/** What running work adds to a project's snapshots, or shows in place of the state's own values. */
export interface SnapshotPatch {
  codexInstalling?: true;
  currentMessage?: string;
  /** Whether the marker that tells other programs about the project's machine has just been written. */
  localMarkerRepair?: "repaired" | "skipped";
}

export function createSnapshotFromState(state: DesktopLocalPrepState, patch: Readonly<SnapshotPatch> = {}) {
  const agentConfig = describeAgentConfig(state.agentConfig, state.agentConfigSelection);
  const agentThreadHistory = describeAgentThreads(state.agentThreadHistory, state.agentThreadHistorySelection);
  const { initialProjectConfiguration } = state;
  return {
    version: DESKTOP_INIT_CONTRACT_VERSION,
    phase: state.phase,
    repo: state.repo,
    // An invalid value from the service doesn't throw: the project can still be shown, and given up.
    resourceConfigKey:
      normalizeOptionalProjectInstanceTypeKey(state.resourceConfigKey) ??
      (readText(state.backendJob?.resourceConfigKey) || null),
    selectedAgents: state.selectedAgents,
    scanFocus: state.scanFocus,
    scanState: state.scanState,
    approvals: state.approvals,
    dirtyWorktree: state.dirtyWorktree,
    agentConfig: agentConfig.summary,
    agentConfigSelection: agentConfig.selection,
    agentThreadHistory: agentThreadHistory.summary,
    agentThreadHistorySelection: agentThreadHistory.selection,
    upload: state.upload,
    bundleOptions: state.bundleOptions,
    forkStartupScript: state.forkStartupScript,
    initialProjectConfigurationHash: initialProjectConfiguration
      ? createHash("sha256").update(JSON.stringify(initialProjectConfiguration)).digest("hex")
      : null,
    gitSigningSetup: state.gitSigningSetup,
    setupReviewState: state.setupReviewState,
    githubAccessMode: state.githubAccessMode,
    managedGithubAccess: state.managedGithubAccess,
    repoSshSetup: state.repoSshSetup,
    repoSshPublicKey: state.repoSshPublicKey ?? null,
    repoSshPublicKeyFingerprint: state.repoSshPublicKeyFingerprint ?? null,
    bundle: state.bundle,
    warnings: [...state.warnings, ...state.shallowRepoWarnings],
    backendJob: state.backendJob,
    currentMessage: state.currentMessage,
    progressPercent: computeProgress(state),
    latestError: state.latestError,
    updatedAt: state.updatedAt,
    ...patch,
  };
}

/** The known details of a project that has no state. */
interface StatelessProject {
  repo: RepoIdentity;
  resourceConfigKey?: unknown;
  selectedAgents: SelectedAgents;
}

/** The last snapshot of a project, once it was given up. */
export function createDestroyedLocalPrepSnapshot(project: StatelessProject) {
  return {
    ...describeWithoutState(project, "destroyed"),
    forkStartupScript: createForkStartupScriptSetup(project),
    currentMessage: "Desktop setup state was destroyed.",
  };
}

/** The snapshot of a project whose setup hasn't been started. */
export function createProjectSelectionSnapshot(project: StatelessProject) {
  return { ...describeWithoutState(project, "project_selection"), warnings: [] };
}

function describeWithoutState<Phase extends "destroyed" | "project_selection">(
  { repo, resourceConfigKey, selectedAgents }: StatelessProject,
  phase: Phase,
) {
  return {
    version: DESKTOP_INIT_CONTRACT_VERSION,
    phase,
    repo,
    resourceConfigKey: normalizeOptionalProjectInstanceTypeKey(resourceConfigKey),
    selectedAgents,
    scanState: createInitialScanState(),
    approvals: createApprovals("pending_scan"),
    dirtyWorktree: null,
    agentConfig: null,
    agentConfigSelection: {},
    agentThreadHistory: null,
    agentThreadHistorySelection: {},
    upload: null,
    bundleOptions: createBundleOptions(),
    gitSigningSetup: null,
    setupReviewState: null,
    githubAccessMode: null,
    managedGithubAccess: null,
    repoSshSetup: null,
    bundle: null,
    backendJob: null,
    currentMessage: null,
    progressPercent: null,
    latestError: null,
    updatedAt: new Date().toISOString(),
  };
}

function computeProgress({ phase, scanState, upload }: DesktopLocalPrepState): number | null {
  switch (phase) {
    case "local_scan_running": {
      const rows = Object.values(scanState);
      return toPercent(rows.filter(({ status }) => status === "reviewable").length, rows.length);
    }
    case "awaiting_setup_review":
      return 100;
    case "packaging_bundle":
      return 35;
  }
  if (phase === "uploading_bundle" && upload.totalBytes) return toPercent(upload.uploadedBytes, upload.totalBytes);
  return upload.status === "committed" ? 100 : null;
}

function toPercent(part: number, whole: number): number {
  return Math.round((part / whole) * 100);
}

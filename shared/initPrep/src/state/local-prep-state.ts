import { DESKTOP_INIT_CONTRACT_VERSION } from "@orvane/forgebay-core/init-contract/contract-version";
import type { DesktopInitPhase } from "@orvane/forgebay-core/init-contract/phases";
import {
  DEFAULT_DESKTOP_INIT_SCAN_FOCUS,
  DESKTOP_INIT_SCAN_CATEGORIES,
  DESKTOP_INIT_SETUP_REVIEW_SECTIONS,
  type DesktopInitScanCategory,
  type DesktopInitScanFocus,
  type DesktopInitSetupReviewSection,
} from "@orvane/forgebay-core/init-contract/scans";
import type { JsonRecord } from "@orvane/forgebay-core/read-value";
import type { DatabaseLocations } from "../databases/locate-databases.ts";
import type { DirtyWorktreeState } from "../git/path-preview.ts";
import type { GitSigningDecision } from "../git-access/git-signing-decision.ts";
import type { ManagedGithubAccess } from "../git-access/managed-github-access.ts";
import type { RepoSshSetup } from "../git-access/repo-ssh-setup.ts";
import type { LocalPrepWarning } from "../local-work/left-here.ts";
import type { ReviewedFiles } from "../plan/reviewed-files.ts";
import type { ReviewEnvFileEntry } from "../plan/setup-plan.ts";
import type { SetupReviewState } from "../plan/setup-review-state.ts";
import type { ProjectLayoutClaims } from "../project/project-layout-claims.ts";
import type { RepoIdentity } from "../project/repo-identity.ts";
import type { SelectedAgents } from "../selection/remote-preflight.ts";
import { type BundleOptions, createBundleOptions } from "./bundle-options.ts";
import { createForkStartupScriptSetup, type ForkStartupScriptSetup } from "./fork-startup-script-setup.ts";
import type { PreparedBundleRecord } from "./prepared-bundle.ts";
import type { RedactedLocalPrepError } from "./redacted-error.ts";
import { createUploadState, type UploadState } from "./upload-progress.ts";

/** All that the client knows of a project on its way to a machine. Stored in one file, except for the added files. */
export interface DesktopLocalPrepState {
  version: typeof DESKTOP_INIT_CONTRACT_VERSION;
  phase: LocalPrepPhase;
  repo: RepoIdentity;
  resourceConfigKey?: string;
  selectedAgents: SelectedAgents;
  /** The `CODEX_HOME` of the last scans. */
  codexAuthHome: string | null;
  scanFocus: DesktopInitScanFocus;
  scanState: LocalPrepScanState;
  approvals: LocalPrepApprovals;
  dirtyWorktree: DirtyWorktreeState | null;
  /**
   * Contains the hash of the list of files that were added to git but not committed when the project's folders were
   * chosen. See `keepAddedFiles`. It's an array because earlier clients expect one, with paths: without it, they would
   * send unticked files.
   */
  addedFiles?: string[];
  agentConfig: JsonRecord | null;
  agentConfigSelection: Record<string, boolean>;
  agentThreadHistory: JsonRecord | null;
  agentThreadHistorySelection: Record<string, boolean>;
  bundleOptions: BundleOptions;
  forkStartupScript: ForkStartupScriptSetup;
  /** What `initializeLocalPrep` wrote into the project's folder, to be removed if the project is given up. */
  projectLayoutClaims: ProjectLayoutClaims | null;
  gitSigningSetup: GitSigningDecision | null;
  upload: UploadState;
  pendingBundleDataKeyPath: string;
  setupPlanPath?: string;
  setupReviewState: SetupReviewState | null;
  reviewedFiles?: ReviewedFiles;
  /** The host and name of each database, as the project's settings gave them when the review listed it. */
  reviewedDatabases?: DatabaseLocations;
  /** The env files that the person added to those that the scan found. */
  userEnvFiles?: ReviewEnvFileEntry[];
  /** How the machine reaches GitHub: by the service's connection, or by the account's SSH key. Null until chosen. */
  githubAccessMode: "managed" | "ssh" | null;
  managedGithubAccess: ManagedGithubAccess | null;
  repoSshSetup: RepoSshSetup | null;
  repoSshPublicKey?: string | null;
  repoSshPublicKeyFingerprint?: string | null;
  initialProjectConfiguration?: JsonRecord;
  /** The model for the thread that sets the machine up, as the page chose it. */
  setupThreadModelChoice?: unknown;
  bundle: PreparedBundleRecord | null;
  warnings: LocalPrepWarning[];
  shallowRepoWarnings: LocalPrepWarning[];
  /** The project's job, as the service last described it. */
  backendJob: JsonRecord | null;
  recoverableErrors: RedactedLocalPrepError[];
  currentMessage: string | null;
  latestError: RedactedLocalPrepError | null;
  updatedAt: string;
}

export type LocalPrepPhase = DesktopInitPhase | "bundle_prepared";

export type LocalPrepScanState = Record<DesktopInitScanCategory, LocalPrepScanRow>;

export const LOCAL_PREP_SCAN_STATUSES = ["queued", "running", "rescanning", "reviewable", "failed"] as const;

export interface LocalPrepScanRow {
  category: DesktopInitScanCategory;
  status: (typeof LOCAL_PREP_SCAN_STATUSES)[number];
  /** The focus with which the scan was last started or skipped. */
  scanFocus: DesktopInitScanFocus | null;
  skippedAt: string | null;
  codexThreadId: string | null;
  codexHome: string | null;
  executionPath: string | null;
  outputPath: string | null;
  latestMessage: string | null;
  error: RedactedLocalPrepError | null;
  updatedAt: string;
}

export type LocalPrepApprovals = Record<DesktopInitSetupReviewSection, LocalPrepApproval>;

export interface LocalPrepApproval {
  section: DesktopInitSetupReviewSection;
  status: string;
  feedbackDraft: string | null;
  approvedPlanVersion: number | null;
  error: RedactedLocalPrepError | null;
}

/** The values from which a new project's state is created. Other fields begin with defaults. */
export interface LocalPrepStart
  extends Pick<
    DesktopLocalPrepState,
    | "addedFiles"
    | "dirtyWorktree"
    | "pendingBundleDataKeyPath"
    | "projectLayoutClaims"
    | "repo"
    | "selectedAgents"
    | "shallowRepoWarnings"
  > {
  resourceConfigKey?: string | null;
  scanFocus?: DesktopInitScanFocus;
}

export function createLocalPrepState({
  resourceConfigKey,
  scanFocus = DEFAULT_DESKTOP_INIT_SCAN_FOCUS,
  ...start
}: LocalPrepStart): DesktopLocalPrepState {
  return {
    version: DESKTOP_INIT_CONTRACT_VERSION,
    phase: "local_scan_pending",
    repo: start.repo,
    ...(resourceConfigKey && { resourceConfigKey }),
    selectedAgents: start.selectedAgents,
    codexAuthHome: null,
    scanFocus,
    scanState: createInitialScanState(),
    approvals: createApprovals("pending_scan"),
    dirtyWorktree: start.dirtyWorktree,
    ...(start.addedFiles && { addedFiles: start.addedFiles }),
    agentConfig: null,
    agentConfigSelection: {},
    agentThreadHistory: null,
    agentThreadHistorySelection: {},
    bundleOptions: createBundleOptions(),
    forkStartupScript: createForkStartupScriptSetup({ repo: start.repo }),
    projectLayoutClaims: start.projectLayoutClaims,
    gitSigningSetup: null,
    upload: createUploadState(),
    pendingBundleDataKeyPath: start.pendingBundleDataKeyPath,
    setupReviewState: null,
    githubAccessMode: null,
    managedGithubAccess: null,
    repoSshSetup: null,
    bundle: null,
    warnings: [],
    shallowRepoWarnings: start.shallowRepoWarnings,
    backendJob: null,
    recoverableErrors: [],
    currentMessage: "Review setup scans before running them.",
    latestError: null,
    updatedAt: new Date().toISOString(),
  };
}

export function createInitialScanState(): LocalPrepScanState {
  const updatedAt = new Date().toISOString();
  return mapToRecord(DESKTOP_INIT_SCAN_CATEGORIES, (category) => ({
    category,
    status: "queued",
    scanFocus: null,
    skippedAt: null,
    codexThreadId: null,
    codexHome: null,
    executionPath: null,
    outputPath: null,
    latestMessage: null,
    error: null,
    updatedAt,
  }));
}

export function createApprovals(status: "pending_scan" | "needs_review"): LocalPrepApprovals {
  return mapToRecord(DESKTOP_INIT_SETUP_REVIEW_SECTIONS, (section) => ({
    section,
    status,
    feedbackDraft: null,
    approvedPlanVersion: null,
    error: null,
  }));
}

function mapToRecord<Key extends string, Value>(keys: readonly Key[], map: (key: Key) => Value): Record<Key, Value> {
  return Object.fromEntries(keys.map((key) => [key, map(key)])) as Record<Key, Value>;
}

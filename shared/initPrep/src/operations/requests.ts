import type { GitSigningFormat } from "@orvane/forgebay-core/git-access/git-signing-hosts";
import type { DesktopInitScanCategory, DesktopInitScanFocus } from "@orvane/forgebay-core/init-contract/scans";
import type { UntrackedExclusions } from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import type { GitSigningMode } from "../git-access/git-signing-plan.ts";
import type { DatabaseCandidate, SetupPlan } from "../plan/setup-plan.ts";
import type { SetupReviewRescan } from "../plan/setup-review-rescan.ts";
import type { SetupReviewState } from "../plan/setup-review-state.ts";
import type { RepoIdentity } from "../project/repo-identity.ts";
import type { SelectedAgents } from "../selection/remote-preflight.ts";

/** How a page's request arrives. Pages may lie: the operation reads each field by itself. */
export type Sent<Request> = { readonly [Field in keyof Request]?: unknown };

export interface ProjectRequest {
  /** The rest of its identity follows from these three. */
  repo: Pick<RepoIdentity, "alias" | "projectId" | "repoRoot"> & Partial<RepoIdentity>;
}

export interface AgentsRequest extends ProjectRequest {
  /** Those that the machine is to have. */
  selectedAgents?: SelectedAgents;
}

export interface SnapshotRequest extends AgentsRequest {
  resourceConfigKey?: string | null;
}

/** Without one, the last selection holds. */
interface LayoutSelection {
  selectedProjectRootEntryRelPaths?: readonly string[] | null;
  selectedRepoRelPaths?: readonly string[] | null;
}

export interface InitializeRequest extends SnapshotRequest, LayoutSelection {
  copyLocalChanges?: boolean;
  scanFocus?: DesktopInitScanFocus | null;
}

export interface ScansRequest extends AgentsRequest, LayoutSelection {
  /** All without it. */
  scanCategories?: readonly DesktopInitScanCategory[];
  scanFocus?: DesktopInitScanFocus | null;
}

/** With the review as the page shows it, if it differs. */
export interface ReviewedRequest extends AgentsRequest {
  setupReviewState?: SetupReviewState | null;
}

export interface RescanRequest extends ReviewedRequest {
  rescanRequest: SetupReviewRescan;
}

export interface RetryScansRequest extends ReviewedRequest {
  retryRequest: Pick<SetupReviewRescan, "scanCategories">;
}

export interface StopScanRequest extends ProjectRequest {
  scanCategory: DesktopInitScanCategory;
}

export interface LocalChangesRequest extends ProjectRequest {
  copyLocalChanges: boolean;
}

export interface InstanceTypeRequest extends ProjectRequest {
  resourceConfigKey: string;
}

export interface EnvFileRequest extends ProjectRequest {
  envFileId: string;
}

export interface EnvFileContentRequest extends EnvFileRequest {
  content: string;
}

export interface ManagedGithubRequest extends ProjectRequest, Pick<LayoutSelection, "selectedRepoRelPaths"> {
  enabled: boolean;
  githubAccessMode?: "managed" | "ssh";
  githubConnectionId?: string;
  /** As the service lists them. */
  repositories?: readonly object[];
}

export interface RepoSshRequest extends ProjectRequest {
  enabled: boolean;
  convertHttpsOriginToSsh?: boolean;
  /** Without them, the project's own origin counts. */
  repositories?: readonly { path: string; convertHttpsOriginToSsh?: boolean }[] | null;
}

export interface VerifyRepoSshRequest extends ProjectRequest {
  /** A look before the person says that it's done finds nothing wrong. */
  precheck?: boolean;
}

export interface GitSigningRequest extends ProjectRequest {
  mode: GitSigningMode;
  copyConfirmed?: boolean;
}

export interface GitSigningHostRequest extends ProjectRequest {
  format: GitSigningFormat;
  host: string;
  publicKeyFingerprint: string;
}

/** Ids of what was found on this computer, and whether each travels. */
export interface SelectionRequest extends ProjectRequest {
  selection: Readonly<Record<string, boolean>>;
}

export interface DatabasePreflightRequest extends ProjectRequest {
  databaseCandidates: readonly DatabaseCandidate[];
}

/** What a person wants of a bundle. */
export interface BundleRequest extends ReviewedRequest {
  approvedSetupPlan: Omit<SetupPlan, "schemaVersion">;
  copyLocalChanges?: boolean;
  copyUntrackedIndependently?: boolean;
  forkStartupBranch?: string;
  forkStartupScript?: string;
  includeDatabaseDumps?: boolean;
  includeUntrackedArchives?: boolean;
  initialProjectConfiguration?: object;
  /** Which model leads the setup on the machine. */
  setupThreadModelChoice?: unknown;
  untrackedExclusions?: UntrackedExclusions;
}

export interface UntrackedFolderRequest extends ProjectRequest {
  dirPath: string;
  limit?: number;
  offset?: number;
}

/** With the service's job as the page last heard of it. */
export interface InitJobRequest extends ProjectRequest {
  backendJob?: object | null;
}

export interface GiveUpRequest extends AgentsRequest, InitJobRequest {}

export interface DecryptKeyRequest extends ProjectRequest {
  /** Of the machine; without it, the one that the service last named. */
  remotePublicKey?: unknown;
}

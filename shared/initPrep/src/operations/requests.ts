import type { GitSigningFormat } from "@orvane/forgebay-core/git-access/git-signing-hosts";
import type { DesktopInitScanCategory, DesktopInitScanFocus } from "@orvane/forgebay-core/init-contract/scans";
import type { UntrackedExclusions } from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import type { GitSigningMode } from "../git-access/git-signing-plan.ts";
import type { DatabaseCandidate, SetupPlan } from "../plan/setup-plan.ts";
import type { SetupReviewRescan } from "../plan/setup-review-rescan.ts";
import type { SetupReviewState } from "../plan/setup-review-state.ts";
import type { RepoIdentity } from "../project/repo-identity.ts";
import type { SelectedAgents } from "../selection/remote-preflight.ts";

/** A request as it arrives from a page. Pages may send anything, so each operation checks the fields that it reads. */
export type Sent<Request> = { readonly [Field in keyof Request]?: unknown };

export interface ProjectRequest {
  /** The rest of the project's identity follows from the three required fields. */
  repo: Pick<RepoIdentity, "alias" | "projectId" | "repoRoot"> & Partial<RepoIdentity>;
}

export interface AgentsRequest extends ProjectRequest {
  /** The coding agents that the machine gets. */
  selectedAgents?: SelectedAgents;
}

export interface SnapshotRequest extends AgentsRequest {
  resourceConfigKey?: string | null;
}

/** Where a list is missing, the last selection stays. */
interface LayoutSelection {
  selectedProjectRootEntryRelPaths?: readonly string[] | null;
  selectedRepoRelPaths?: readonly string[] | null;
}

export interface InitializeRequest extends SnapshotRequest, LayoutSelection {
  copyLocalChanges?: boolean;
  scanFocus?: DesktopInitScanFocus | null;
}

export interface ScansRequest extends AgentsRequest, LayoutSelection {
  /** All scans if missing. */
  scanCategories?: readonly DesktopInitScanCategory[];
  scanFocus?: DesktopInitScanFocus | null;
}

/** Carries the page's version of the review, if it differs from the client's. */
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
  /** The connection's repositories, as the service lists them. */
  repositories?: readonly object[];
}

export interface RepoSshRequest extends ProjectRequest {
  enabled: boolean;
  convertHttpsOriginToSsh?: boolean;
  /** The repositories that the machine reaches by SSH. If missing, all on the host of the project's own origin. */
  repositories?: readonly { path: string; convertHttpsOriginToSsh?: boolean }[] | null;
}

export interface VerifyRepoSshRequest extends ProjectRequest {
  /** Set if the person hasn't said yet that the key is registered. A failed check then leaves the access pending. */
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

/** The person's choices for a bundle. */
export interface BundleRequest extends ReviewedRequest {
  approvedSetupPlan: Omit<SetupPlan, "schemaVersion">;
  copyLocalChanges?: boolean;
  copyUntrackedIndependently?: boolean;
  forkStartupBranch?: string;
  forkStartupScript?: string;
  includeDatabaseDumps?: boolean;
  includeUntrackedArchives?: boolean;
  initialProjectConfiguration?: object;
  /** The model for the thread that sets the machine up. */
  setupThreadModelChoice?: unknown;
  untrackedExclusions?: UntrackedExclusions;
}

export interface UntrackedFolderRequest extends ProjectRequest {
  dirPath: string;
  limit?: number;
  offset?: number;
}

/** Carries the service's job as the page last saw it. */
export interface InitJobRequest extends ProjectRequest {
  backendJob?: object | null;
}

export interface GiveUpRequest extends AgentsRequest, InitJobRequest {}

export interface DecryptKeyRequest extends ProjectRequest {
  /** The machine's public key. If missing, the one from the service's job is used. */
  remotePublicKey?: unknown;
}

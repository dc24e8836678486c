import type {
  DesktopInitScanCategory,
  DesktopInitScanFocus,
  DesktopInitSetupReviewSection,
} from "@orvane/forgebay-core/init-contract/scans";
import type { SetupReviewState } from "@orvane/init-prep/plan/setup-review-state";
import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import type { DesktopLocalPrepState } from "@orvane/init-prep/state/local-prep-state";
import { clientMethod } from "../client-objects.ts";
import type { Approval } from "./approval.ts";

/** What the client tells of a project while its scans run and the person reviews what they found. */
export interface SetupSnapshot
  extends Pick<
    DesktopLocalPrepState,
    | "approvals"
    | "backendJob"
    | "bundle"
    | "currentMessage"
    | "dirtyWorktree"
    | "latestError"
    | "phase"
    | "repo"
    | "scanFocus"
    | "scanState"
    | "selectedAgents"
    | "setupReviewState"
    | "upload"
    | "warnings"
  > {
  codexInstalling?: true;
}

interface Project extends Pick<SetupSnapshot, "selectedAgents"> {
  repo: RepoIdentity;
}

interface Scans extends Project {
  scanCategories?: DesktopInitScanCategory[];
  scanFocus?: DesktopInitScanFocus;
}

interface Rescan extends Project {
  rescanRequest: {
    scope: "global" | "section";
    sections: DesktopInitSetupReviewSection[];
    scanCategories: DesktopInitScanCategory[];
    feedback: string;
  };
  setupReviewState?: SetupReviewState;
}

interface Bundle extends Project, Approval {
  copyLocalChanges: boolean;
}

/** The service's work on the project's machine. */
export interface InitJob {
  jobId: string;
  phase: string;
  status: string;
  lastError?: { message?: string } | null;
  remoteDecryptPublicKey?: unknown;
  uploadManifest?: { encryption: { keyEnvelopeStatus: string } } | null;
}

interface Job {
  jobId: string;
  projectFingerprint: string;
  projectId: string;
}

interface JobReport extends Pick<Project, "repo"> {
  backendJob: InitJob;
}

interface EnvFile extends Pick<Project, "repo"> {
  envFileId: string;
}

/** What the desktop client does between a project's start and its machine. */
export const localSetup = {
  read: method<Pick<Project, "repo">>("getLocalPrepSnapshot"),
  /** These resolve when the scans have ended. */
  scan: method<Scans>("runLocalPrepScans"),
  rescan: method<Rescan>("rescanSetupReview"),
  retry: method<Project & { retryRequest: { scanCategories: DesktopInitScanCategory[] } }>("retryFailedSetupScans"),
  stop: method<Pick<Project, "repo"> & { scanCategory: DesktopInitScanCategory }>("stopLocalPrepScan"),
  leaveOut: method<Scans>("skipLocalPrepScans"),

  addFile: method<Pick<Project, "repo">, SetupSnapshot | { cancelled: true }>("addEnvFile"),
  removeFile: method<EnvFile>("removeEnvFile"),
  readFile: method<EnvFile, { content: string }>("readEnvStaging"),
  writeFile: method<EnvFile & { content: string }, unknown>("writeEnvStaging"),
  resetFile: method<EnvFile, { content: string }>("resetEnvStaging"),

  /** These resolve when the bundle is ready, and when the service has it. */
  prepare: method<Bundle>("prepareBundle"),
  upload: method<Project>("uploadPreparedBundle"),
  /** Takes a project back to its review, and its machine away. */
  rebuild: method<Project>("resetForBundleRebuild"),
  /** Has the service try a step again that failed. */
  retryJob: method<Job, unknown>("retryRecoverableFailure"),
  sendKey: method<Pick<Project, "repo"> & { remotePublicKey: unknown }>("sendLocalDecryptKeyEnvelope"),
  cleanUp: method<JobReport>("cleanupAfterRemoteExtraction"),
  finish: method<JobReport>("finalizeAfterCompletion"),
  /** Tells how the service's work goes on, until the returned function is called. The job is null once it is gone. */
  followJob: (job: Job, listener: (progress: { job: InitJob | null } | { error: string }) => void) =>
    clientMethod("desktopInit.subscribeProgress")!(job, listener) as () => void,

  /** Tells each change of the project, until the returned function is called. */
  follow: ({ repo }: Pick<Project, "repo">, listener: (snapshot: SetupSnapshot) => void) =>
    clientMethod("desktopInit.subscribeLocalPrepSnapshot")!(listener, { projectId: repo.projectId }) as () => void,
};

function method<Request, Answer = SetupSnapshot>(name: string) {
  return async (request: Request) => (await clientMethod(`desktopInit.${name}`)!(request)) as Answer;
}

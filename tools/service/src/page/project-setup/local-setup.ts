import type {
  DesktopInitScanCategory,
  DesktopInitScanFocus,
  DesktopInitSetupReviewSection,
} from "@orvane/forgebay-core/init-contract/scans";
import type { SetupReviewState } from "@orvane/init-prep/plan/setup-review-state";
import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import type { DesktopLocalPrepState } from "@orvane/init-prep/state/local-prep-state";
import { clientMethod } from "../client-objects.ts";

/** What the client tells of a project while its scans run and the person reviews what they found. */
export interface SetupSnapshot
  extends Pick<
    DesktopLocalPrepState,
    | "approvals"
    | "currentMessage"
    | "dirtyWorktree"
    | "latestError"
    | "phase"
    | "repo"
    | "scanFocus"
    | "scanState"
    | "selectedAgents"
    | "setupReviewState"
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

interface EnvFile extends Pick<Project, "repo"> {
  envFileId: string;
}

/** What the desktop client does between a project's start and its bundle. */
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

  /** Tells each change of the project, until the returned function is called. */
  follow: ({ repo }: Pick<Project, "repo">, listener: (snapshot: SetupSnapshot) => void) =>
    clientMethod("desktopInit.subscribeLocalPrepSnapshot")!(listener, { projectId: repo.projectId }) as () => void,
};

function method<Request, Answer = SetupSnapshot>(name: string) {
  return async (request: Request) => (await clientMethod(`desktopInit.${name}`)!(request)) as Answer;
}

import type { DatabasePreflightResult } from "@orvane/init-prep/databases/preflight-database-dump-candidates";
import type { UntrackedFileTree } from "@orvane/init-prep/local-work/untracked-file-tree";
import type { UntrackedTreeChildrenPage } from "@orvane/init-prep/local-work/untracked-tree-children";
import type { AnyLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import type { InitRequest } from "../contract/init.ts";
import { answering, missing } from "./operation.ts";

type LocalPrepOperation<Answer = AnyLocalPrepSnapshot> = (request: InitRequest) => Promise<Answer>;

/** The component that turns a local project into a bundle. */
export const localPrep = {
  /** While this is true, updates wait. */
  hasActiveLocalWork: answering<() => boolean>(false),
  initializeLocalPrep: missing<LocalPrepOperation>("Desktop init local prep initialization unavailable."),
  runLocalPrepScans: missing<LocalPrepOperation>("Desktop init local prep scans unavailable."),
  skipLocalPrepScans: missing<LocalPrepOperation>("Desktop init local prep scan skip unavailable."),
  runLocalPrep: missing<LocalPrepOperation>("Desktop init local prep unavailable."),
  getSnapshot: missing<LocalPrepOperation>("Desktop init local prep snapshot unavailable."),
  preflightDatabaseDumps: missing<LocalPrepOperation<DatabasePreflightResult>>(
    "Desktop init database preflight unavailable.",
  ),
  rescanSetupReview: missing<LocalPrepOperation>("Desktop init setup review rescan unavailable."),
  retryFailedSetupScans: missing<LocalPrepOperation>("Desktop init setup scan retry unavailable."),
  stopLocalPrepScan: missing<LocalPrepOperation>("Stopping setup scans is unavailable. Update the desktop app."),
  setCopyLocalChanges: missing<LocalPrepOperation>("Desktop init local changes update unavailable."),
  setProjectInstanceType: missing<LocalPrepOperation>("Desktop init project instance type update unavailable."),
  readEnvStagingContent: missing<LocalPrepOperation<{ content: string }>>("Desktop init env staging read unavailable."),
  writeEnvStagingContent: missing<LocalPrepOperation<{ ok: true }>>("Desktop init env staging write unavailable."),
  resetEnvStagingContent: missing<LocalPrepOperation<{ content: string }>>(
    "Desktop init env staging reset unavailable.",
  ),
  addEnvFile: missing<LocalPrepOperation>("Desktop init env file add unavailable."),
  removeEnvFile: missing<LocalPrepOperation>("Desktop init env file remove unavailable."),
  setManagedGithubAccess: missing<LocalPrepOperation>("Desktop init managed GitHub access unavailable."),
  setRepoSshSetup: missing<LocalPrepOperation>("Desktop init repo SSH setup unavailable."),
  verifyRepoSshSetup: missing<LocalPrepOperation>("Desktop init repo SSH verification unavailable."),
  setGitSigningSetup: missing<LocalPrepOperation>("Desktop init Git signing setup unavailable."),
  setAgentConfigSelection: missing<LocalPrepOperation>("Desktop init agent config selection unavailable."),
  setAgentThreadImportSelection: missing<LocalPrepOperation>("Desktop init agent thread selection unavailable."),
  recordGitSigningHostVerification: missing<LocalPrepOperation>(
    "Desktop init Git signing host verification unavailable.",
  ),
  prepareBundle: missing<LocalPrepOperation>("Desktop init bundle preparation unavailable."),
  enumerateUntrackedFileTree: missing<LocalPrepOperation<UntrackedFileTree>>(
    "Desktop init untracked file tree enumeration unavailable.",
  ),
  enumerateUntrackedTreeChildren: missing<LocalPrepOperation<UntrackedTreeChildrenPage>>(
    "Desktop init untracked tree children enumeration unavailable.",
  ),
  resetForBundleRebuild: missing<LocalPrepOperation>("Desktop init bundle rebuild reset unavailable."),
  resetForRepoSshRepair: missing<LocalPrepOperation>("Desktop init repo SSH repair reset unavailable."),
  uploadPreparedBundle: missing<LocalPrepOperation>("Desktop init bundle upload unavailable."),
  packageAndUpload: missing<LocalPrepOperation>("Desktop init bundle packaging unavailable."),
  sendDecryptKeyEnvelope: missing<LocalPrepOperation>("Desktop init decrypt key envelope unavailable."),
  cleanupAfterRemoteExtraction: missing<LocalPrepOperation>("Desktop init extraction cleanup unavailable."),
  finalizeCompletedInit: missing<LocalPrepOperation>("Desktop init completion cleanup unavailable."),
  destroyLocalState: missing<LocalPrepOperation>("Desktop init local destroy unavailable."),
};

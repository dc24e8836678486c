import type { ForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import { createActiveLocalWork } from "../context/active-local-work.ts";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { createLocalPrepOpener } from "../context/local-prep-opener.ts";
import type { ReportRecoverableError } from "../context/report-recoverable-error.ts";
import type { ManagedPostgresDumpToolResolver } from "../databases/create-managed-postgres-dump-tool-resolver.ts";
import type { PersonalPlaces } from "../project/personal-places.ts";
import { createCompleteScans } from "../scans/complete-scans.ts";
import type { RunScansDeps } from "../scans/run-scans.ts";
import { createScanBatches } from "../scans/scan-batches.ts";
import type { AnyLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { InitJobService } from "../upload/init-job-service.ts";
import type { UploadTiming } from "../upload/transport/upload-timing.ts";
import { addEnvFile } from "./add-env-file.ts";
import { cleanupAfterRemoteExtraction } from "./cleanup-after-remote-extraction.ts";
import { createDestroyLocalState } from "./destroy-local-state.ts";
import { enumerateUntrackedFileTree } from "./enumerate-untracked-file-tree.ts";
import { enumerateUntrackedTreeChildren } from "./enumerate-untracked-tree-children.ts";
import { createFinalizeCompletedInit } from "./finalize-completed-init.ts";
import { getSnapshot } from "./get-snapshot.ts";
import { initializeLocalPrep } from "./initialize-local-prep.ts";
import { createPackageAndUpload } from "./package-and-upload.ts";
import { createPreflightDatabaseDumps } from "./preflight-database-dumps.ts";
import { createPrepareBundle } from "./prepare-bundle.ts";
import { readEnvStagingContent } from "./read-env-staging-content.ts";
import { recordGitSigningHostVerification } from "./record-git-signing-host-verification.ts";
import { removeEnvFile } from "./remove-env-file.ts";
import { createRepeatScans } from "./repeat-scans.ts";
import type { ProjectRequest, Sent } from "./requests.ts";
import { createRescanSetupReview } from "./rescan-setup-review.ts";
import { resetEnvStagingContent } from "./reset-env-staging-content.ts";
import { createResetForBundleRebuild } from "./reset-for-bundle-rebuild.ts";
import { createRetryFailedSetupScans } from "./retry-failed-setup-scans.ts";
import { createRunLocalPrep } from "./run-local-prep.ts";
import { createRunLocalPrepScans } from "./run-local-prep-scans.ts";
import { selectProjectLayout } from "./select-project-layout.ts";
import { createSendDecryptKeyEnvelope } from "./send-decrypt-key-envelope.ts";
import { setAgentConfigSelection } from "./set-agent-config-selection.ts";
import { setAgentThreadImportSelection } from "./set-agent-thread-import-selection.ts";
import { setCopyLocalChanges } from "./set-copy-local-changes.ts";
import { setExplicitSetupFiles } from "./set-explicit-setup-files.ts";
import { setGitSigningSetup } from "./set-git-signing-setup.ts";
import { setManagedGithubAccess } from "./set-managed-github-access.ts";
import { setProjectInstanceType } from "./set-project-instance-type.ts";
import { setRepoSshSetup } from "./set-repo-ssh-setup.ts";
import { createSkipLocalPrepScans } from "./skip-local-prep-scans.ts";
import { createStopLocalPrepScan } from "./stop-local-prep-scan.ts";
import { createUploadPreparedBundle } from "./upload-prepared-bundle.ts";
import { createVerifyRepoSshSetup, REPO_SSH_VERIFY_TIMEOUT_MS } from "./verify-repo-ssh-setup.ts";
import { writeEnvStagingContent } from "./write-env-staging-content.ts";

export interface LocalPrepServiceDeps extends Omit<RunScansDeps, "isPackaged">, PersonalPlaces {
  /** Rejects when nobody is signed in. */
  accountScopeProvider?(): Promise<ForgebayAccountScope | null>;
  controlPlaneClient: InitJobService;
  /** Provides the client's own dump tool if the user has no suitable one. */
  databaseDumpToolResolver?: ManagedPostgresDumpToolResolver | null;
  /** Environment variables. Some say where other programs keep their files. */
  env?: NodeJS.ProcessEnv;
  /** Lets people choose among an agent's skills. */
  individualAgentSkills?: boolean;
  isPackaged?: boolean;
  /** Awaited before git looks at a project. */
  prepareGit?(): Promise<void>;
  /** Called when the first work begins and when the last has ended. */
  onActiveLocalWorkChange?(): void;
  /** Called with every change of a project. */
  onEvent?(snapshot: AnyLocalPrepSnapshot): void;
  /** Longest wait for one Git host. */
  repoSshVerifyTimeoutMs?: number;
  /** How long uploads wait for storage. */
  uploadTiming?: UploadTiming;
  /** Called for failures that people can fix themselves. */
  reportRecoverableError?: ReportRecoverableError;
}

/** Brings projects from a folder on this computer to a machine. Each operation checks the request that a page sent. */
export function createDesktopLocalPrepService({
  accountScopeProvider = async () => null,
  controlPlaneClient,
  databaseDumpToolResolver = null,
  env,
  homeDir,
  individualAgentSkills = false,
  isPackaged = false,
  localScanRunner,
  onActiveLocalWorkChange = () => {},
  onEvent = () => {},
  prepareGit,
  prepareScanExecution,
  repoSshVerifyTimeoutMs = REPO_SSH_VERIFY_TIMEOUT_MS,
  uploadTiming,
  reportRecoverableError = () => {},
  userDataPath,
}: LocalPrepServiceDeps) {
  const activeWork = createActiveLocalWork({ onChange: onActiveLocalWorkChange });
  const open = createLocalPrepOpener({
    accountScopeProvider,
    activeWork,
    env,
    homeDir,
    onEvent,
    prepareGit,
    userDataPath,
  });
  const operation =
    <Request extends Sent<ProjectRequest>, Answer>(
      run: (context: LocalPrepContext, request: Request) => Promise<Answer>,
    ) =>
    async (request: Request): Promise<Answer> =>
      run(await open(request), request);

  const batches = createScanBatches({ isPackaged, localScanRunner, prepareScanExecution });
  const scanning = { batches, completeScans: createCompleteScans({ individualAgentSkills }) };
  const runLocalPrepScans = createRunLocalPrepScans(scanning);
  const repeatScans = createRepeatScans(scanning);
  const prepareBundle = createPrepareBundle({ databaseDumpToolResolver, reportRecoverableError });
  const uploadPreparedBundle = createUploadPreparedBundle({ controlPlaneClient, reportRecoverableError, uploadTiming });

  return {
    describeActiveLocalWork: ({ projectId }: { projectId: string }) => activeWork.describe(projectId),
    hasActiveLocalWork: activeWork.isActive,
    stopLocalWork: activeWork.stopAll,

    addEnvFile: operation(addEnvFile),
    cleanupAfterRemoteExtraction: operation(cleanupAfterRemoteExtraction),
    destroyLocalState: operation(createDestroyLocalState({ controlPlaneClient })),
    enumerateUntrackedFileTree: operation(enumerateUntrackedFileTree),
    enumerateUntrackedTreeChildren: operation(enumerateUntrackedTreeChildren),
    finalizeCompletedInit: operation(createFinalizeCompletedInit({ controlPlaneClient })),
    getSnapshot: operation(getSnapshot),
    initializeLocalPrep: operation(initializeLocalPrep),
    preflightDatabaseDumps: operation(createPreflightDatabaseDumps({ databaseDumpToolResolver })),
    packageAndUpload: operation(createPackageAndUpload({ prepareBundle, uploadPreparedBundle })),
    prepareBundle: operation(prepareBundle),
    readEnvStagingContent: operation(readEnvStagingContent),
    recordGitSigningHostVerification: operation(recordGitSigningHostVerification),
    removeEnvFile: operation(removeEnvFile),
    rescanSetupReview: operation(createRescanSetupReview({ repeatScans })),
    resetEnvStagingContent: operation(resetEnvStagingContent),
    retryFailedSetupScans: operation(createRetryFailedSetupScans({ batches, repeatScans })),
    runLocalPrep: operation(createRunLocalPrep({ runLocalPrepScans })),
    runLocalPrepScans: operation(runLocalPrepScans),
    resetForBundleRebuild: operation(createResetForBundleRebuild({ controlPlaneClient })),
    resetForRepoSshRepair: operation(createResetForBundleRebuild({ controlPlaneClient, isRepoSshRepair: true })),
    sendDecryptKeyEnvelope: operation(createSendDecryptKeyEnvelope({ controlPlaneClient })),
    selectProjectLayout: operation(selectProjectLayout),
    setAgentConfigSelection: operation(setAgentConfigSelection),
    setAgentThreadImportSelection: operation(setAgentThreadImportSelection),
    setCopyLocalChanges: operation(setCopyLocalChanges),
    setExplicitSetupFiles: operation(setExplicitSetupFiles),
    setGitSigningSetup: operation(setGitSigningSetup),
    setManagedGithubAccess: operation(setManagedGithubAccess),
    setProjectInstanceType: operation(setProjectInstanceType),
    setRepoSshSetup: operation(setRepoSshSetup),
    skipLocalPrepScans: operation(createSkipLocalPrepScans(scanning)),
    stopLocalPrepScan: operation(createStopLocalPrepScan({ batches })),
    verifyRepoSshSetup: operation(createVerifyRepoSshSetup({ repoSshVerifyTimeoutMs })),
    uploadPreparedBundle: operation(uploadPreparedBundle),
    writeEnvStagingContent: operation(writeEnvStagingContent),
  };
}

import type { ForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import type { DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";
import type { WorkControls } from "../context/active-local-work.ts";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import { followScans, type ScannedReview } from "./follow-scans.ts";
import { createQueuedChanges } from "./queued-changes.ts";
import type {
  LocalScanControls,
  LocalScanRequest,
  LocalScanResult,
  LocalScanRunner,
  ScanExecution,
  ScanStatusUpdate,
} from "./scan-runner.ts";

export interface RunScansDeps {
  isPackaged: boolean;
  localScanRunner: LocalScanRunner;
  /** Finds out how the next scans reach a model: with the person's own sign-in to Codex, or through the service. */
  prepareScanExecution(request: { accountScope: ForgebayAccountScope | null }): Promise<ScanExecution>;
}

/** The scans of one batch, and the sections of the review that show what they find. */
export interface BatchScans
  extends Required<Pick<LocalScanRequest, "scanCategories" | "scanEnv" | "scanFocus">>,
    Pick<
      LocalScanRequest,
      | "autoRetryTransportInterruptions"
      | "feedbackByCategory"
      | "preserveInterruptedFailuresWithoutCompleted"
      | "resumeThreadStatesByCategory"
    > {
  projectLayout: DesktopProjectLayout;
  review: ScannedReview;
}

export interface BatchControls extends WorkControls {
  offerControls(controls: LocalScanControls): () => void;
  /** When the person asked for the scans. */
  startedAt: number;
}

/** Runs scans and returns those that failed. Their progress goes into the state, which pages see. */
export function createRunScans({ isPackaged, localScanRunner, prepareScanExecution }: RunScansDeps) {
  return async function runScans(
    context: LocalPrepContext,
    { offerControls, signal, snapshotFields, startedAt }: BatchControls,
    { projectLayout, review, ...scans }: BatchScans,
  ): Promise<LocalScanResult["failedScanCategories"]> {
    const { changeState, project, repo } = context;
    const execution = await prepareScanExecution({ accountScope: project.accountScope });
    await changeState((state) => {
      signal.throwIfAborted();
      state.codexAuthHome = execution.codexAuthHome;
    });
    const news = createQueuedChanges((updates: [DesktopInitScanCategory, ScanStatusUpdate][]) =>
      changeState(async (state) => {
        signal.throwIfAborted();
        const { scanEnv } = scans;
        await followScans({ ...review, project, projectLayout, scanEnv, startedAt, state, updates });
      }),
    );
    try {
      const { failedScanCategories } = await localScanRunner({
        ...project,
        ...execution,
        ...scans,
        isPackaged,
        onCodexInstallingChange(installing) {
          if (installing) snapshotFields.codexInstalling = true;
          else delete snapshotFields.codexInstalling;
          void news.add();
        },
        onScanUpdate: (category, update) => news.add([category, update]),
        projectRepoRelPaths: projectLayout.repos.map(({ relPath }) => relPath),
        projectRootIsGitRepo: projectLayout.projectRootIsGitRepo,
        registerActiveRetryHandler: ({ enqueueRetry, stop }) =>
          offerControls({
            // Waits for the state to be saved: pages read it right afterwards.
            enqueueRetry: (categories) => enqueueRetry(categories).then(news.whenWritten),
            stop: (category) => stop(category).then(news.whenWritten),
          }),
        repoRoot: repo.repoRoot,
        selectedProjectRootEntryRelPaths: projectLayout.selectedProjectRootEntryRelPaths,
        signal,
      });
      await news.whenWritten();
      return failedScanCategories;
    } finally {
      delete snapshotFields.codexInstalling;
      // However the scans ended, no write may go on after this function returns.
      await news.whenWritten().catch(() => {});
      signal.throwIfAborted();
    }
  };
}

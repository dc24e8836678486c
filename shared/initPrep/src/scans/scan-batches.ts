import { resolveDesktopInitProjectStateDir } from "@orvane/forgebay-core/init-contract/project-init-paths";
import type { DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";
import { isGivenUpError, type WorkControls } from "../context/active-local-work.ts";
import type { LocalPrepContext, TrackedWork } from "../context/local-prep-context.ts";
import {
  type AnyLocalPrepSnapshot,
  createDestroyedLocalPrepSnapshot,
  type DesktopLocalPrepSnapshot,
} from "../state/local-prep-snapshot.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import { type BatchScans, createRunScans, type RunScansDeps } from "./run-scans.ts";
import type { LocalScanControls, LocalScanResult } from "./scan-runner.ts";

export type ScanBatches = ReturnType<typeof createScanBatches>;

export interface ScanBatch extends WorkControls {
  /** As it was when the batch began. */
  state: DesktopLocalPrepState;
  /** Runs scans, which the state follows, and gives those that failed. */
  scan(scans: BatchScans): Promise<LocalScanResult["failedScanCategories"]>;
  /** Says in the state what is done now. */
  tell(message: string): Promise<DesktopLocalPrepSnapshot>;
}

interface RunningBatch {
  /** Null while no scan can be stopped or repeated. */
  controls: LocalScanControls | null;
  /** Resolves when the first scans run, or never will. */
  prepared: Promise<void>;
}

/** A project's scans run in batches, one at a time. Pages reach into the one that runs. */
export function createScanBatches(deps: RunScansDeps) {
  const runScans = createRunScans(deps);
  const batches = new Map<string, RunningBatch>();
  const find = ({ project }: LocalPrepContext) => batches.get(resolveDesktopInitProjectStateDir(project));

  return {
    /** A batch whose project is given up answers as one of a project that is gone. */
    async run(
      context: LocalPrepContext,
      work: Omit<TrackedWork, "canBeStopped">,
      step: (batch: ScanBatch) => Promise<DesktopLocalPrepSnapshot>,
    ): Promise<AnyLocalPrepSnapshot> {
      const { project, repo } = context;
      const startedAt = Date.now();
      let resourceConfigKey: string | undefined;
      try {
        return await context.trackWork({ ...work, canBeStopped: true }, async (workControls) => {
          const state = await context.requireState();
          ({ resourceConfigKey } = state);

          const { promise: prepared, resolve: endPreparation } = Promise.withResolvers<void>();
          const batch: RunningBatch = { controls: null, prepared };
          const offerControls = (controls: LocalScanControls) => {
            batch.controls = controls;
            endPreparation();
            return () => {
              batch.controls = null;
            };
          };
          const key = resolveDesktopInitProjectStateDir(project);
          batches.set(key, batch);
          try {
            return await step({
              ...workControls,
              state,
              scan: (scans) => runScans(context, { ...workControls, offerControls, startedAt }, scans),
              tell: (message) =>
                context.changeState((state) => {
                  workControls.signal.throwIfAborted();
                  state.currentMessage = message;
                }),
            });
          } finally {
            batches.delete(key);
            endPreparation();
          }
        });
      } catch (error) {
        if (!isGivenUpError(error)) throw error;
        return context.emit(
          createDestroyedLocalPrepSnapshot({ repo, resourceConfigKey, selectedAgents: work.selectedAgents }),
        );
      }
    },

    /** Stops one scan. Nothing happens when it doesn't run. */
    async stopScan(context: LocalPrepContext, category: DesktopInitScanCategory): Promise<void> {
      const batch = find(context);
      await batch?.prepared;
      await batch?.controls?.stop(category);
    },

    /** Repeats scans of the batch that runs; null when there is none that takes them. */
    findRetry: (context: LocalPrepContext) => find(context)?.controls?.enqueueRetry ?? null,
  };
}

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
  /** The project's state when the batch began. */
  state: DesktopLocalPrepState;
  /** Runs scans, with their progress in the state, and returns those that failed. */
  scan(scans: BatchScans): Promise<LocalScanResult["failedScanCategories"]>;
  /** Sets the state's message, which says what is being done now. */
  tell(message: string): Promise<DesktopLocalPrepSnapshot>;
}

interface RunningBatch {
  /** Stops and repeats single scans. Null while none run. */
  controls: LocalScanControls | null;
  /** Resolves when the first scans run, or when the batch ends without any. */
  prepared: Promise<void>;
}

/** A project's scans run in batches, one at a time. Pages can stop and repeat scans of the running batch. */
export function createScanBatches(deps: RunScansDeps) {
  const runScans = createRunScans(deps);
  const batches = new Map<string, RunningBatch>();
  const find = ({ project }: LocalPrepContext) => batches.get(resolveDesktopInitProjectStateDir(project));

  return {
    /** Runs a batch. If the project is given up meanwhile, returns the snapshot of a deleted project. */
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

    /** Returns the function that repeats scans in the running batch; null if no batch accepts any now. */
    findRetry: (context: LocalPrepContext) => find(context)?.controls?.enqueueRetry ?? null,
  };
}

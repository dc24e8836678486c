import type { ForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import { createTurns, type Turns } from "@orvane/forgebay-core/create-turns";
import { resolveDesktopInitProjectStateDir } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { migrateLegacyForgebayLocalState } from "@orvane/forgebay-core/legacy-state-migration";
import { cleanupPreparedBundleArtifacts } from "../bundle/cleanup-prepared-bundle-artifacts.ts";
import type { PersonalPlaces } from "../project/personal-places.ts";
import { claimDesktopProjectLayout } from "../project/project-layout.ts";
import { normalizeRepo, type RepoIdentity } from "../project/repo-identity.ts";
import { findOriginalFolder } from "../selection/find-original-folder.ts";
import { followProjectFolder } from "../state/follow-project-folder.ts";
import { addLayoutClaims } from "../state/layout-claims-journal.ts";
import { acquireLocalLock, releaseLocalLock } from "../state/local-lock.ts";
import {
  type AnyLocalPrepSnapshot,
  createSnapshotFromState,
  type DesktopLocalPrepSnapshot,
} from "../state/local-prep-snapshot.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import { createLocalPrepStore, createMissingStateError } from "../state/local-prep-store.ts";
import type { PreparedBundleRecord } from "../state/prepared-bundle.ts";
import { toRedactedError } from "../state/redacted-error.ts";
import { removeLocalPrepState } from "../state/remove-local-prep-state.ts";
import { isDesktopInitRequestValidationError } from "../state/request-validation-error.ts";
import { type createActiveLocalWork, createGivenUpError, isStoppedError } from "./active-local-work.ts";
import type { LocalPrepContext } from "./local-prep-context.ts";

export interface LocalPrepOpenerDeps extends PersonalPlaces {
  /** Asked anew for each operation; null for state that belongs to no account. */
  accountScopeProvider(): Promise<ForgebayAccountScope | null>;
  activeWork: ReturnType<typeof createActiveLocalWork>;
  env?: NodeJS.ProcessEnv;
  /** Awaited before git looks at a project. */
  prepareGit?(): Promise<void>;
  onEvent(snapshot: AnyLocalPrepSnapshot): void;
}

/** Gives each operation its context. */
export function createLocalPrepOpener({
  accountScopeProvider,
  activeWork,
  env = process.env,
  homeDir,
  onEvent,
  prepareGit = async () => {},
  userDataPath,
}: LocalPrepOpenerDeps) {
  /** The same for all operations on one account's project. */
  const turnsByProject = new Map<string, { changes: Turns; claims: Turns; removalCount: number }>();

  /** Requests for one project begin in their order: of two that set the same thing, the later one holds. */
  const openings = new Map<string, Turns>();

  return async function openLocalPrep(request: { readonly repo?: unknown }): Promise<LocalPrepContext> {
    const repo = normalizeRepo(request.repo);
    const turns = openings.get(repo.projectId) ?? createTurns();
    openings.set(repo.projectId, turns);
    return turns.take(() => open(repo));
  };

  async function open(repo: RepoIdentity): Promise<LocalPrepContext> {
    const accountScope = await accountScopeProvider();
    await prepareGit();
    const { projectId, repoRoot } = repo;
    const project = { accountScope, homeDir, projectId };
    // Before anything is written there: an account that has the project already takes nothing over.
    if (accountScope) await migrateLegacyForgebayLocalState({ accountScope, homeDir, projectIds: [projectId] });

    const key = resolveDesktopInitProjectStateDir(project);
    const turns = turnsByProject.get(key) ?? { changes: createTurns(), claims: createTurns(), removalCount: 0 };
    turnsByProject.set(key, turns);
    const { removalCount } = turns;
    const store = createLocalPrepStore({ project, repo, turns: turns.changes });
    await followProjectFolder({ project, repo, store });

    return {
      ...store,
      project,
      repo,
      env,
      changeState,
      describeState,
      emit,
      requireState,
      withLock,

      claimLayout: (selection) =>
        turns.claims.take(async () => {
          // It would leave its claims for good: a person gave the project up while this operation waited.
          if (turns.removalCount !== removalCount) throw createGivenUpError();
          if (!(await exists(repoRoot))) {
            const advice = "Put it back, choose it where it is now, or give the project up.";
            throw new Error(`The project's folder is gone: ${repoRoot}. ${advice}`);
          }
          return claimDesktopProjectLayout(repo, {
            ...selection,
            places: { homeDir, userDataPath },
            isOfOriginal: async (id) => !!(await findOriginalFolder({ ...project, projectId: id }, repoRoot)),
            beforeWriting: (claims) => addLayoutClaims(project, claims),
          });
        }),

      replaceState: (state) =>
        store.withStateMutation(async (saveState) => {
          const before = await store.loadState();
          await saveState(state, { isNew: true });
          return finishChange(before?.bundle ?? null, state);
        }),

      removeState: () =>
        turns.claims.take(async () => {
          await removeLocalPrepState({ project, repo, store });
          turns.removalCount++;
        }),

      trackWork: ({ canBeStopped, operation, selectedAgents }, step) => {
        const { execPath: processIdentity, pid } = process;
        const startedAt = new Date().toISOString();
        const work = { operation, pid, processIdentity, projectId, repo, selectedAgents, startedAt };
        return activeWork.run(key, { canBeStopped, work }, (controls) =>
          withLock(() => {
            controls.signal.throwIfAborted();
            return step(controls);
          }),
        );
      },

      // What gives a project up makes room on a full disk.
      takeOver: (step) => activeWork.runInstead(key, () => withLock(step, { isFileOptional: true })),

      async recordFailure(markFailed, step) {
        try {
          return await step();
        } catch (error) {
          const isForCaller = isDesktopInitRequestValidationError(error) || isStoppedError(error);
          if (isForCaller || !(await store.loadState())) throw error;
          let failed: DesktopLocalPrepState | undefined;
          try {
            return await changeState((state) => {
              state.latestError = toRedactedError(error);
              markFailed(state);
              failed = state;
            });
          } catch (saveError) {
            // On a full disk, pages would show the work as one that goes on, and offer no other attempt.
            if (failed) emit(describeState(failed));
            throw saveError;
          }
        }
      },

      async confirmAccount() {
        if ((await accountScopeProvider())?.accountKey === accountScope?.accountKey) return;
        throw new Error("The signed-in account changed in the meantime. Nothing was changed on this computer.");
      },
    };

    function changeState(change: (state: DesktopLocalPrepState) => Promise<void> | void) {
      return store.withStateMutation(async (saveState) => {
        const state = await requireState();
        const bundle = state.bundle && { ...state.bundle };
        await change(state);
        await saveState(state);
        return finishChange(bundle, state);
      });
    }

    /** Files go only when the state no longer names them: should the client end meanwhile, nobody sends half a bundle. */
    async function finishChange(bundleBefore: PreparedBundleRecord | null, state: DesktopLocalPrepState) {
      const snapshot = emit(describeState(state));
      await cleanupPreparedBundleArtifacts(bundleBefore, state.bundle);
      return snapshot;
    }

    async function requireState(): Promise<DesktopLocalPrepState> {
      const state = await store.loadState();
      if (!state) throw createMissingStateError();
      return state;
    }

    function describeState(state: DesktopLocalPrepState): DesktopLocalPrepSnapshot {
      return createSnapshotFromState(state, activeWork.getSnapshotFields(key));
    }

    function emit<Snapshot extends AnyLocalPrepSnapshot>(snapshot: Snapshot): Snapshot {
      onEvent(snapshot);
      return snapshot;
    }

    async function withLock<Result>(
      step: () => Promise<Result>,
      options?: { isFileOptional: boolean },
    ): Promise<Result> {
      await acquireLocalLock({ ...project, ...options, repoRoot });
      try {
        return await step();
      } finally {
        await releaseLocalLock(project);
      }
    }
  }
}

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
  /** Called for each operation. Returns null for state that belongs to no account. */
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
  /** Shared by all operations on the same project of the same account. */
  const turnsByProject = new Map<string, { changes: Turns; claims: Turns; removalCount: number }>();

  /** Requests for one project begin in the order in which they came: if two set the same thing, the later one wins. */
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
    // Must run before anything is written: it copies no legacy state to an account that already has the project.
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
          // The project was given up while this operation waited. Nobody would remove what it writes into the folder
          // now.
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

      // The lock file is optional: a full disk has no room for one, and giving up a project frees space.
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
            // The disk may be full. Without this snapshot, pages would show running work instead of a retry.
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

    /** Deletes files only once the state no longer names them: if the client ends meanwhile, no half bundle is sent. */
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

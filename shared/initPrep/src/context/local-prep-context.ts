import type { ForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import type { DesktopInitProject } from "@orvane/forgebay-core/init-contract/project-init-paths";
import type { DesktopProjectLayout, ProjectLayoutSelection } from "../project/project-layout.ts";
import type { RepoIdentity } from "../project/repo-identity.ts";
import type { SelectedAgents } from "../selection/remote-preflight.ts";
import type { AnyLocalPrepSnapshot, DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import type { LocalPrepStore } from "../state/local-prep-store.ts";
import type { LocalWorkOperation, WorkControls } from "./active-local-work.ts";

/** What an operation works with: one project, for the account that was signed in when the operation began. */
export interface LocalPrepContext extends LocalPrepStore {
  /** Goes to everything that resolves the path of a project's file. */
  readonly project: DesktopInitProject & { accountScope: ForgebayAccountScope | null };
  readonly repo: RepoIdentity;
  /** The client's own, which names the places of other programs' files. */
  readonly env: NodeJS.ProcessEnv;

  /** Makes sure that the project's folder carries its identity, and gives what of it travels. */
  claimLayout(selection?: ProjectLayoutSelection): Promise<DesktopProjectLayout>;

  /** The state as it is now, which must be there. */
  requireState(): Promise<DesktopLocalPrepState>;
  /** Changes the state, which must be there, and tells pages. Nothing changes when the step fails. */
  changeState(change: (state: DesktopLocalPrepState) => Promise<void> | void): Promise<DesktopLocalPrepSnapshot>;
  /** Begins anew, whatever was there. */
  replaceState(state: DesktopLocalPrepState): Promise<DesktopLocalPrepSnapshot>;
  /** Takes back what the client left in the project's folder and deletes what it keeps for the project's init. */
  removeState(): Promise<void>;
  describeState(state: DesktopLocalPrepState): DesktopLocalPrepSnapshot;
  /** Tells pages, and gives the snapshot back. */
  emit<Snapshot extends AnyLocalPrepSnapshot>(snapshot: Snapshot): Snapshot;

  /** Keeps other programs off the project. Steps of this process may run beside each other, and beside its work. */
  withLock<Result>(step: () => Promise<Result>): Promise<Result>;
  /** Runs work that has the project to itself, against other work of this process and against other programs. */
  trackWork<Result>(work: TrackedWork, step: (controls: WorkControls) => Promise<Result>): Promise<Result>;
  /**
   * Runs a step whose failure becomes part of the state: `markFailed` says what the project is left with. The caller hears
   * only of a request that makes no sense, of work that was stopped, and of every failure while there is no state.
   */
  recordFailure(
    markFailed: (state: DesktopLocalPrepState) => void,
    step: () => Promise<DesktopLocalPrepSnapshot>,
  ): Promise<DesktopLocalPrepSnapshot>;
  /** Runs a step in place of the project's work, which is stopped, or refuses. */
  takeOver<Result>(step: () => Promise<Result>): Promise<Result>;
  /** Refuses when somebody else is signed in by now: what the service has just answered was for them. */
  confirmAccount(): Promise<void>;
}

export interface TrackedWork {
  operation: LocalWorkOperation;
  selectedAgents: SelectedAgents;
  /** Whether giving up the project ends the work, by its signal. */
  canBeStopped?: boolean;
}

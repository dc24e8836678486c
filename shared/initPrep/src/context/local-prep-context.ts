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
  /** Passed to functions that find out where the client keeps its files for the project. */
  readonly project: DesktopInitProject & { accountScope: ForgebayAccountScope | null };
  readonly repo: RepoIdentity;
  /** The client's environment. Its variables say where other programs keep their files. */
  readonly env: NodeJS.ProcessEnv;

  /** Writes the project's id into its folder if it isn't there yet. Returns the parts of the folder that travel. */
  claimLayout(selection?: ProjectLayoutSelection): Promise<DesktopProjectLayout>;

  /** Returns the current state. Throws if there is none. */
  requireState(): Promise<DesktopLocalPrepState>;
  /** Changes the state and sends it to pages. Throws if there is none, and saves nothing if `change` fails. */
  changeState(change: (state: DesktopLocalPrepState) => Promise<void> | void): Promise<DesktopLocalPrepSnapshot>;
  /** Saves this state in place of any earlier one. */
  replaceState(state: DesktopLocalPrepState): Promise<DesktopLocalPrepSnapshot>;
  /** Deletes what the client keeps for the project's init, and removes what it left in the project's folder. */
  removeState(): Promise<void>;
  describeState(state: DesktopLocalPrepState): DesktopLocalPrepSnapshot;
  /** Sends the snapshot to pages, and returns it. */
  emit<Snapshot extends AnyLocalPrepSnapshot>(snapshot: Snapshot): Snapshot;

  /** Locks the project against other programs. Other steps and work of this process can run meanwhile. */
  withLock<Result>(step: () => Promise<Result>): Promise<Result>;
  /** Runs work that excludes any other work on the project, in this process and in other programs. */
  trackWork<Result>(work: TrackedWork, step: (controls: WorkControls) => Promise<Result>): Promise<Result>;
  /**
   * Runs a step and saves its failure in the state, which `markFailed` changes as well. Throws only for an invalid
   * request, for stopped work, and if there is no state or it can't be saved.
   */
  recordFailure(
    markFailed: (state: DesktopLocalPrepState) => void,
    step: () => Promise<DesktopLocalPrepSnapshot>,
  ): Promise<DesktopLocalPrepSnapshot>;
  /** Stops the project's work and runs a step in its place. Throws if the work can't be stopped. */
  takeOver<Result>(step: () => Promise<Result>): Promise<Result>;
  /** Throws if another account is signed in by now: the service's last answer may be for that account. */
  confirmAccount(): Promise<void>;
}

export interface TrackedWork {
  operation: LocalWorkOperation;
  selectedAgents: SelectedAgents;
  /** Whether the work's signal aborts when the project is given up or the client closes. */
  canBeStopped?: boolean;
}

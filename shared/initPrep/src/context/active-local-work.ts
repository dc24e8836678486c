import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { isObject } from "@orvane/forgebay-core/read-value";
import { TIMED_OUT, within } from "@orvane/forgebay-core/time-limit";
import type { RepoIdentity } from "../project/repo-identity.ts";
import type { SelectedAgents } from "../selection/remote-preflight.ts";
import type { SnapshotPatch } from "../state/local-prep-snapshot.ts";

/** What this process does for a project right now. */
export interface ActiveLocalWork {
  operation: LocalWorkOperation;
  pid: number;
  /** The program's own path. */
  processIdentity: string;
  projectId: string;
  repo: RepoIdentity;
  selectedAgents: SelectedAgents;
  startedAt: string;
}

export type LocalWorkOperation =
  | "initialize_local_prep"
  | "local_scan"
  | "skip_local_scan"
  | "rescan_setup_review"
  | "retry_failed_setup_scans"
  | "prepare_bundle"
  | "upload_bundle";

/** What a piece of work gets while it has the project. */
export interface WorkControls {
  /** Fires when the project is given up. Only work that says so can be stopped. */
  signal: AbortSignal;
  /** Added to every snapshot of the project until the work ends. */
  snapshotFields: SnapshotPatch;
}

interface Occupant extends WorkControls {
  /** Null while the project is given up: nobody can join that. */
  work: ActiveLocalWork | null;
  stop: ((reason: Error) => void) | null;
  ended: Promise<void>;
}

const STOP_TIMEOUT_MS = 30_000;

/** Each project has one piece of work at a time in this process. Projects are told apart by a key of the caller's. */
export function createActiveLocalWork({ onChange }: { onChange(): void }) {
  const occupants = new Map<string, Occupant>();
  const countWork = () => [...occupants.values()].filter(({ work }) => work).length;
  return { describe, getSnapshotFields, isActive: () => countWork() > 0, run, runInstead, stopAll };

  function describe(projectId: string): ActiveLocalWork | null {
    const occupant = [...occupants.values()].find(({ work }) => work?.projectId === projectId);
    return structuredClone(occupant?.work ?? null);
  }

  function getSnapshotFields(key: string): Readonly<SnapshotPatch> {
    return occupants.get(key)?.snapshotFields ?? {};
  }

  /** Refuses while the project has other work. */
  async function run<Result>(
    key: string,
    { canBeStopped = false, work }: { canBeStopped?: boolean; work: ActiveLocalWork | null },
    step: (controls: WorkControls) => Promise<Result>,
  ): Promise<Result> {
    if (occupants.has(key)) throw createBusyError();
    const controller = new AbortController();
    const { promise: ended, resolve: end } = Promise.withResolvers<void>();
    const stop = canBeStopped ? (reason: Error) => controller.abort(reason) : null;
    const occupant: Occupant = { work, stop, ended, signal: controller.signal, snapshotFields: {} };
    occupants.set(key, occupant);
    try {
      if (work && countWork() === 1) onChange();
      return await step(occupant);
    } finally {
      occupants.delete(key);
      end();
      if (work && countWork() === 0) onChange();
    }
  }

  /** Stops the project's work first, where that is possible. */
  async function runInstead<Result>(key: string, step: () => Promise<Result>): Promise<Result> {
    for (let other = occupants.get(key); other; other = occupants.get(key)) {
      other.stop?.(createGivenUpError());
      if (!other.stop || (await within(other.ended, STOP_TIMEOUT_MS)) === TIMED_OUT) throw createBusyError();
    }
    return run(key, { work: null }, step);
  }

  /** For when the client closes. The next one finds what the work has left, and goes on from there. */
  function stopAll(): void {
    for (const { stop } of occupants.values()) stop?.(createStoppedError("The client was closed."));
  }
}

function createBusyError(): Error {
  return new Error("Desktop setup is already running for this project.");
}

const GIVEN_UP_MESSAGE = "Desktop setup state was destroyed.";

/** Work that was stopped has nothing to tell: its project is being given up, or the client closes. */
export function isStoppedError(error: unknown): boolean {
  return isObject(error) && error.code === "ABORT_ERR";
}

export function isGivenUpError(error: unknown): boolean {
  return isStoppedError(error) && errorMessage(error) === GIVEN_UP_MESSAGE;
}

export function createGivenUpError(): Error {
  return createStoppedError(GIVEN_UP_MESSAGE);
}

function createStoppedError(message: string): Error {
  return Object.assign(new Error(message), { name: "AbortError", code: "ABORT_ERR" });
}

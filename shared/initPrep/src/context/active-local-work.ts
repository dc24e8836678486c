import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { isObject } from "@orvane/forgebay-core/read-value";
import { TIMED_OUT, within } from "@orvane/forgebay-core/time-limit";
import type { RepoIdentity } from "../project/repo-identity.ts";
import type { SelectedAgents } from "../selection/remote-preflight.ts";
import type { SnapshotPatch } from "../state/local-prep-snapshot.ts";

/** The work of this process for a project right now. */
export interface ActiveLocalWork {
  operation: LocalWorkOperation;
  pid: number;
  /** The path of the client's executable. */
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

/** Passed to a piece of work when it starts. */
export interface WorkControls {
  /** Aborts when the project is given up or the client closes, if the work was started with `canBeStopped`. */
  signal: AbortSignal;
  /** Added to every snapshot of the project until the work ends. */
  snapshotFields: SnapshotPatch;
}

interface Occupant extends WorkControls {
  /** Describes the work. Null while the project is being given up, which doesn't count as work. */
  work: ActiveLocalWork | null;
  stop: ((reason: Error) => void) | null;
  ended: Promise<void>;
}

const STOP_TIMEOUT_MS = 30_000;

/** Runs one piece of work at a time for each project in this process. Callers identify the project by a key. */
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

  /** Stops the project's other work first. Throws if that can't be stopped. */
  async function runInstead<Result>(key: string, step: () => Promise<Result>): Promise<Result> {
    for (let other = occupants.get(key); other; other = occupants.get(key)) {
      other.stop?.(createGivenUpError());
      if (!other.stop || (await within(other.ended, STOP_TIMEOUT_MS)) === TIMED_OUT) throw createBusyError();
    }
    return run(key, { work: null }, step);
  }

  /** Call this when the client closes. At its next start, the client goes on from what the work has left. */
  function stopAll(): void {
    for (const { stop } of occupants.values()) stop?.(createStoppedError("The client was closed."));
  }
}

function createBusyError(): Error {
  return new Error("Desktop setup is already running for this project.");
}

const GIVEN_UP_MESSAGE = "Desktop setup state was destroyed.";

/** Whether work failed because it was stopped: its project is being given up, or the client closes. */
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

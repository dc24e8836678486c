/*
 * Stores one JSON file that maps account ids to wizard progress. Each operation first asks who is
 * signed in, then reads or changes the file in a turn taken from one shared queue, and touches
 * only that account's record. Without an account, reading gives the empty state, while saving and
 * clearing fail.
 */
import { readFile, rename } from "node:fs/promises";
import { join } from "node:path";
import { createTurns } from "@orvane/forgebay-core/create-turns";
import { PRIVATE_FILE } from "@orvane/forgebay-core/private-file";
import { type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";
import { nameSetAside, replaceFile } from "@orvane/forgebay-core/replace-file";
import { type DesktopOnboardingState, normalizeDesktopOnboardingState } from "./onboarding-state.ts";

export { type DesktopOnboardingState, normalizeDesktopOnboardingState } from "./onboarding-state.ts";

export interface DesktopOnboardingStateStoreDependencies {
  statePath: string;
  readViewerUserId: () => Promise<string | null | undefined>;
}

const FILE_VERSION = 2;

export function resolveDesktopOnboardingStatePath(userDataDir: string): string {
  return join(userDataDir, "desktop-onboarding-state.json");
}

/** Keeps the first-run wizard's progress for each account, so that another account starts from the beginning. */
export function createDesktopOnboardingStateStore({
  statePath,
  readViewerUserId,
}: DesktopOnboardingStateStoreDependencies) {
  if (typeof statePath !== "string" || !statePath.trim()) {
    throw new Error("Desktop onboarding state store requires a path.");
  }
  // Belongs to this store alone: two stores on the same path don't wait for each other.
  const turns = createTurns();
  return { getState, setState, clearState };

  async function getState(): Promise<DesktopOnboardingState> {
    const userId = await readViewerUserId();
    if (!userId) return createEmptyState();
    const states = await turns.take(() => readStates(statePath));
    // An inherited name such as "constructor" would otherwise pass for a stored record.
    if (!Object.hasOwn(states, userId)) return createEmptyState();
    // Reading must keep the saved time, so the timestamp isn't renewed here.
    return normalizeDesktopOnboardingState(states[userId], { touchUpdatedAt: false });
  }

  async function setState(value: unknown): Promise<DesktopOnboardingState> {
    const userId = await requireUserId();
    // Comes before the turn, so that a refused value never reaches the file.
    const state = normalizeDesktopOnboardingState(value);
    await changeStates((states) => ({ ...states, [userId]: state }));
    return state;
  }

  async function clearState(): Promise<DesktopOnboardingState> {
    const userId = await requireUserId();
    // Leaves the account's key out altogether; the other records are written back as they were
    // read.
    await changeStates(({ [userId]: _cleared, ...others }) => others);
    return createEmptyState();
  }

  async function requireUserId(): Promise<string> {
    const userId = await readViewerUserId();
    if (!userId) throw new Error("Desktop onboarding state requires a signed-in account.");
    return userId;
  }

  // The read and the write share one turn. With a turn for each, another change could land between
  // them and be overwritten with older records.
  function changeStates(change: (states: JsonRecord) => JsonRecord): Promise<void> {
    return turns.take(async () => {
      const file = { version: FILE_VERSION, stateByUserId: change(await readStates(statePath)) };
      await replaceFile(statePath, JSON.stringify(file, null, 2), { ...PRIVATE_FILE, followsLink: true });
    });
  }
}

async function readStates(path: string): Promise<JsonRecord> {
  let text: string;
  try {
    text = await readFile(path, "utf8");
  } catch (error) {
    // No file yet means no records. Other failures go to the caller, since treating them as empty
    // would let the next save wipe every account's progress.
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return {};
    throw error;
  }
  let file: JsonRecord;
  try {
    file = readRecord(JSON.parse(text));
  } catch {
    // Renaming moves the damaged text out of the way before a later save writes to this path. It
    // happens on a plain read too, which is why reads also take a turn.
    await rename(path, nameSetAside(path));
    return {};
  }
  // A file of another version counts as empty, stays in place, and is replaced by the next change.
  return file.version === FILE_VERSION ? readRecord(file.stateByUserId) : {};
}

function createEmptyState(): DesktopOnboardingState {
  return normalizeDesktopOnboardingState({}, { touchUpdatedAt: false });
}

import { readFile, rename } from "node:fs/promises";
import { join } from "node:path";
import { type DesktopOnboardingState, normalizeDesktopOnboardingState } from "./onboarding-state.ts";
import { type JsonRecord, readRecord } from "./read-value.ts";
import { nameBeside, replaceFile } from "./replace-file.ts";

export { type DesktopOnboardingState, normalizeDesktopOnboardingState } from "./onboarding-state.ts";

export interface DesktopOnboardingStateStoreDependencies {
  statePath: string;
  readViewerUserId: () => Promise<string | null | undefined>;
}

export type DesktopOnboardingStateStore = ReturnType<typeof createDesktopOnboardingStateStore>;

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
  let lastTurn: Promise<unknown> = Promise.resolve();
  return { getState, setState, clearState };

  async function getState(): Promise<DesktopOnboardingState> {
    const userId = await readViewerUserId();
    if (!userId) return createEmptyState();
    const states = await takeTurn(() => readStates(statePath));
    if (!Object.hasOwn(states, userId)) return createEmptyState();
    return normalizeDesktopOnboardingState(states[userId], { touchUpdatedAt: false });
  }

  async function setState(value: unknown): Promise<DesktopOnboardingState> {
    const userId = await requireUserId();
    const state = normalizeDesktopOnboardingState(value);
    await changeStates((states) => ({ ...states, [userId]: state }));
    return state;
  }

  async function clearState(): Promise<DesktopOnboardingState> {
    const userId = await requireUserId();
    await changeStates(({ [userId]: _cleared, ...others }) => others);
    return createEmptyState();
  }

  async function requireUserId(): Promise<string> {
    const userId = await readViewerUserId();
    if (!userId) throw new Error("Desktop onboarding state requires a signed-in account.");
    return userId;
  }

  function changeStates(change: (states: JsonRecord) => JsonRecord): Promise<void> {
    return takeTurn(async () => {
      const file = { version: FILE_VERSION, stateByUserId: change(await readStates(statePath)) };
      await replaceFile(statePath, JSON.stringify(file, null, 2), { mode: 0o600, folderMode: 0o700 });
    });
  }

  function takeTurn<Result>(step: () => Promise<Result>): Promise<Result> {
    const turn = lastTurn.then(step);
    lastTurn = turn.catch(() => {});
    return turn;
  }
}

async function readStates(path: string): Promise<JsonRecord> {
  let text: string;
  try {
    text = await readFile(path, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return {};
    throw error;
  }
  let file: JsonRecord;
  try {
    file = readRecord(JSON.parse(text));
  } catch {
    await rename(path, nameBeside(path, "corrupt"));
    return {};
  }
  return file.version === FILE_VERSION ? readRecord(file.stateByUserId) : {};
}

function createEmptyState(): DesktopOnboardingState {
  return normalizeDesktopOnboardingState({}, { touchUpdatedAt: false });
}

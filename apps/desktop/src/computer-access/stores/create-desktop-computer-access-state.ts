/*
 * Stores this computer's id and the user for whom access is on, as one JSON file. Reading checks
 * each field, and a file that is missing or unusable gives a new id with access off. The setters
 * lay a few fields over the current state, so the id survives each change.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { readFileIfPresent, writeEvenOnFullDisk } from "@orvane/forgebay-core/private-file";
import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import { createHeldFile } from "./create-held-file.ts";

/** Whether agents may ask anything of this computer, and whose agents. */
export interface ComputerAccessState {
  version: 1;
  /** Names this computer to the service; it stays when computer access is turned off. */
  computerId: string;
  /** Null while computer access is off. */
  enabledUserId: string | null;
  enabledEmail: string | null;
  paused: boolean;
}

export type DesktopComputerAccessState = ReturnType<typeof createDesktopComputerAccessState>;

/**
 * Has no `computerId` or `version`, so spreading it over a state turns access off and keeps both.
 */
const OFF = { enabledUserId: null, enabledEmail: null, paused: false };

export function createDesktopComputerAccessState({ userDataPath }: { userDataPath: string }) {
  const path = join(userDataPath, "computer-access.json");
  const file = createHeldFile<ComputerAccessState>({
    read: async () => parseState(await readFileIfPresent(path)) ?? { version: 1, computerId: randomUUID(), ...OFF },
    write: (state) => writeEvenOnFullDisk(path, `${JSON.stringify(state, null, 2)}\n`),
  });
  const change = (members: Partial<ComputerAccessState>) => file.change((state) => ({ ...state, ...members }));

  return {
    get: file.get,
    /** Also ends a pause. */
    enable: ({ userId, email }: { userId: string; email: string | null }) =>
      change({ enabledUserId: userId, enabledEmail: email, paused: false }),
    disable: () => change(OFF),
    // The comparison stores a real boolean even if a caller passes something else at run time.
    setPaused: (paused: boolean) => change({ paused: paused === true }),
  };
}

/** Null for a file that can't be used. */
function parseState(content: Buffer | null): ComputerAccessState | null {
  const state = parseJson(content);
  const computerId = readText(state.computerId);
  if (state.version !== 1 || !computerId) return null;
  const enabledUserId = readText(state.enabledUserId);
  // Without a user, the stored email and pause are ignored: a file with `paused` true but no user
  // reads as off and not paused.
  if (!enabledUserId) return { version: 1, computerId, ...OFF };
  const enabledEmail = readText(state.enabledEmail) || null;
  return { version: 1, computerId, enabledUserId, enabledEmail, paused: state.paused === true };
}

function parseJson(content: Buffer | null): Record<string, unknown> {
  try {
    // A missing file arrives as null, which `String` turns into the valid JSON text `null`, so it
    // needs no check of its own.
    return readRecord(JSON.parse(String(content)));
  } catch {
    // An empty record has no version, so `parseState` returns null and `read` starts afresh.
    return {};
  }
}

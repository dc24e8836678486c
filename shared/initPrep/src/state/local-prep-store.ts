import { exists } from "@orvane/forgebay-core/copy-if-missing";
import type { Turns } from "@orvane/forgebay-core/create-turns";
import {
  type DesktopInitProject,
  resolveDesktopInitLocalPrepStatePath,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { writeJsonFile } from "@orvane/forgebay-core/private-file";
import { readStoredRecord } from "@orvane/forgebay-core/read-json-record";
import type { RepoIdentity } from "../project/repo-identity.ts";
import type { DesktopLocalPrepState } from "./local-prep-state.ts";
import { parseLocalPrepState } from "./parse-local-prep-state.ts";

export interface LocalPrepStore {
  /** The state as it is now, or null. Changing it changes nothing. */
  loadState(): Promise<DesktopLocalPrepState | null>;
  /**
   * Runs a step when all earlier ones of the project have ended. Only there the state can be saved, so load it there too.
   * A step that asks for another one waits for ever.
   */
  withStateMutation<Result>(step: (saveState: SaveState) => Promise<Result>): Promise<Result>;
}

/** Fails when the project was deleted since its state was loaded: nothing would take away what is written then. */
export type SaveState = (state: DesktopLocalPrepState, options?: { isNew: boolean }) => Promise<void>;

export function createMissingStateError(): Error {
  return new Error("Desktop local prep state does not exist.");
}

/** One project's state. `turns` are the same for everybody who changes it. */
export function createLocalPrepStore({
  project,
  repo,
  turns,
}: {
  project: DesktopInitProject;
  repo: RepoIdentity;
  turns: Turns;
}): LocalPrepStore {
  const path = resolveDesktopInitLocalPrepStatePath(project);
  return { loadState, withStateMutation: (step) => turns.take(() => step(saveState)) };

  async function loadState(): Promise<DesktopLocalPrepState | null> {
    const stored = await readStoredRecord(path);
    return stored && parseLocalPrepState(stored, repo);
  }

  async function saveState(state: DesktopLocalPrepState, { isNew } = { isNew: false }): Promise<void> {
    state.updatedAt = new Date().toISOString();
    await writeJsonFile(path, state, {
      async beforeReplace() {
        if (!isNew && !(await exists(path))) throw createMissingStateError();
      },
    });
  }
}

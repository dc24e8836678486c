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
  /** A copy of the current state, or null. Changes to the copy aren't saved. */
  loadState(): Promise<DesktopLocalPrepState | null>;
  /**
   * Runs a step once all earlier steps of the project have ended. The state can be saved only in a step, so load it
   * there, too. Calling this inside a step is a deadlock.
   */
  withStateMutation<Result>(step: (saveState: SaveState) => Promise<Result>): Promise<Result>;
}

/** Throws if the project was deleted after its state was loaded: nothing would delete the file that this writes. */
export type SaveState = (state: DesktopLocalPrepState, options?: { isNew: boolean }) => Promise<void>;

export function createMissingStateError(): Error {
  return new Error("Desktop local prep state does not exist.");
}

/** The store of one project's state. Everything that changes the state has to share the same `turns`. */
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

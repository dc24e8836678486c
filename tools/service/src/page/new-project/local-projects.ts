/*
 * Offers the desktop client's calls for local projects as typed async functions in one object.
 * Each entry gives `method` a dotted path with the types of its arguments and answer; at a call,
 * `method` finds the client's function and passes the arguments on unchanged. Nothing checks the
 * answers at run time, so the types here must match what the client returns.
 */
import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import type { UntrackedFileTree } from "@orvane/init-prep/project/untracked-file-tree";
import type { UntrackedTreeChildrenPage } from "@orvane/init-prep/project/untracked-tree-children";
import type { DesktopProjectPick } from "@orvane/init-prep/selection/create-desktop-project-selection-service";
import type { InProgressLocalSetup } from "@orvane/init-prep/selection/in-progress-setups";
import type { SelectedAgents } from "@orvane/init-prep/selection/remote-preflight";
import type { DesktopProjectAliasValidation } from "@orvane/init-prep/selection/validate-project-alias";
import type { DesktopProjectValidationResult } from "@orvane/init-prep/selection/validate-project-directory";
import type { DesktopLocalPrepState } from "@orvane/init-prep/state/local-prep-state";
import { clientMethod } from "../client-objects.ts";

/** Without it, the client would take all that lies in a folder. */
export interface Selection {
  selectedRepoRelPaths: readonly string[];
  selectedProjectRootEntryRelPaths: readonly string[];
}

/**
 * Both lists are required here, while `look` takes them as `Partial` and may go without.
 */
export interface Begin extends Selection {
  repo: RepoIdentity;
  copyLocalChanges: boolean;
  selectedAgents: SelectedAgents;
}

export type ProjectSnapshot = Pick<DesktopLocalPrepState, "repo">;

type Project = Pick<Begin, "repo">;

/** What the desktop client does with projects on this computer. It refuses in its own words. */
export const localProjects = {
  pick: method<[], DesktopProjectPick>("desktopOnboarding.pickProjectDirectory"),
  look: method<[{ selectedPath: string; alias?: string } & Partial<Selection>], DesktopProjectValidationResult>(
    "desktopOnboarding.validateProjectDirectory",
  ),
  checkName: method<[string], DesktopProjectAliasValidation>("desktopOnboarding.validateProjectAlias"),
  listBegun: method<[], InProgressLocalSetup[]>("desktopOnboarding.listInProgressSetups"),

  // These may write into the project's folder.
  begin: method<[Begin], ProjectSnapshot>("desktopInit.initializeLocalPrep"),
  listUntracked: method<[Project], UntrackedFileTree>("desktopInit.enumerateUntrackedFileTree"),
  listUntrackedIn: method<[Project & { dirPath: string; offset: number }], UntrackedTreeChildrenPage>(
    "desktopInit.enumerateUntrackedTreeChildren",
  ),

  goOn: method<[Project], ProjectSnapshot>("desktopInit.getLocalPrepSnapshot"),
  giveUp: method<[Project], unknown>("desktopInit.destroyLocalState"),
};

/**
 * `Args` is a tuple: `[]` makes a function without arguments, `[Begin]` one with a single
 * argument. `Answer` occurs only in the cast, so it can't be inferred and each use has to name it.
 */
function method<Args extends unknown[], Answer>(path: string) {
  // Looks the function up at each call, so importing this module needs no client yet. If the
  // lookup finds nothing, the call throws inside the async function, and the caller gets a
  // rejected promise.
  return async (...args: Args) => (await clientMethod(path)!(...args)) as Answer;
}

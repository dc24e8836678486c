import type { DirtyWorktreeState } from "@orvane/init-prep/git/path-preview";
import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import type { InProgressLocalSetup } from "@orvane/init-prep/selection/in-progress-setups";
import type { ProjectPreview } from "@orvane/init-prep/selection/project-preview";
import type { AnyLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import type { Problem } from "../problem-panel.ts";

export interface NewProjectState {
  step: Step;
  /** The path that the person has typed. It stays in its field if the client refuses it. */
  typedPath: string;
  /** Setups to go on with; null until the client has listed them. */
  begun: InProgressLocalSetup[] | null;
  problem: Problem | null;
  /** A setup is being started, continued or given up. Disables the controls meanwhile. */
  isBusy: boolean;
}

export type Step =
  | { kind: "choose" }
  /** The path is null while the folder picker is open. */
  | { kind: "look"; path: string | null }
  | Preview
  | { kind: "begun"; snapshot: Pick<AnyLocalPrepSnapshot, "repo"> };

/** A folder as a machine would get it. Nothing has been written into it. */
export interface Preview {
  kind: "preview";
  project: ProjectPreview;
  repo: RepoIdentity;
  /** The project's local changes. Null until the client has counted them. */
  dirtyWorktree: DirtyWorktreeState | null;
  choice: Choice;
}

export interface Choice {
  name: string;
  repos: readonly string[];
  rootEntries: readonly string[];
  takesChanges: boolean;
}

/** What people can do in the views. */
export interface NewProjectActions {
  pick(): unknown;
  look(path: string): unknown;
  /** Like `look`, but takes the path as the person typed it, such as "~/shop". */
  type(path: string): unknown;
  choose(choice: Partial<Choice>): unknown;
  begin(): unknown;
  goOn(repo: RepoIdentity): unknown;
  giveUp(repo: RepoIdentity): unknown;
  startOver(): unknown;
}

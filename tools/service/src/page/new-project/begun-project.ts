/*
 * Puts a begun project's problem, if any, above its stages. The stages get the page's actions
 * together with the viewer's account and the project's `repo`.
 */
import type { AnyLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import { type Child, el, slots } from "../dom.ts";
import { problemPanel } from "../problem-panel.ts";
import { givenUp } from "../project-setup/edited-files.ts";
import type { Actions, PageState } from "../state.ts";
import { findViewer } from "./find-viewer.ts";
import type { NewProjectState } from "./new-project-state.ts";
import { projectStages } from "./project-stages.ts";

/** The view of a project whose setup has begun, from its scans to its machine. */
export function begunProject(
  { problem }: NewProjectState,
  { repo }: Pick<AnyLocalPrepSnapshot, "repo">,
  page: PageState,
  actions: Actions,
): Child {
  // While the project is being given up, its id is in `givenUp` and `inert` blocks all input. The
  // id leaves the set even if giving up fails, so the next drawing makes the view usable again.
  return el(
    "div",
    { class: "begun-project", "data-key": repo.projectId, inert: givenUp.has(repo.projectId) },
    slots(problem && problemPanel(problem, actions)),
    projectStages({ ...actions, account: findViewer(page), repo }),
  );
}

import type { AnyLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import { type Child, el, slots } from "../dom.ts";
import { problemPanel } from "../problem-panel.ts";
import { givenUp } from "../project-setup/edited-files.ts";
import type { Actions, PageState } from "../state.ts";
import { findViewer } from "./find-viewer.ts";
import type { NewProjectState } from "./new-project-state.ts";
import { projectStages } from "./project-stages.ts";

/** A project that the client has taken up, until a machine has it or the person gives it up. */
export function begunProject(
  { problem }: NewProjectState,
  { repo }: Pick<AnyLocalPrepSnapshot, "repo">,
  page: PageState,
  actions: Actions,
): Child {
  return el(
    "div",
    { class: "begun-project", "data-key": repo.projectId, inert: givenUp.has(repo.projectId) },
    slots(problem && problemPanel(problem, actions)),
    projectStages({ ...actions, account: findViewer(page), repo }),
  );
}

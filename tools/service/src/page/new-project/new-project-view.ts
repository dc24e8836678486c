/*
 * Turns the current step of a new project into a page. The step's kind selects the content, and
 * `frame` puts it under a shared header with title, folder and buttons. Nothing is stored here:
 * the buttons call `steps` or `actions`.
 */
import { type Child, el } from "../dom.ts";
import { givenUp } from "../project-setup/edited-files.ts";
import { showName } from "../show-name.ts";
import type { Actions, PageState } from "../state.ts";
import { begunProject } from "./begun-project.ts";
import { chooseFolder } from "./choose-folder.ts";
import { findMachine } from "./find-machine.ts";
import type { NewProjectActions, NewProjectState } from "./new-project-state.ts";
import { projectPreview } from "./project-preview.ts";

/** Where a project on this computer begins its way to a machine. */
export function newProjectView(
  state: NewProjectState,
  steps: NewProjectActions,
  page: PageState,
  actions: Actions,
): Child {
  const { step } = state;
  switch (step.kind) {
    case "choose":
      return frame({}, chooseFolder(state, steps, page, actions));
    case "look":
      // While the path is null, `frame` leaves the folder out of the header. The progress bar has
      // no value, so it shows activity and not a share of the work.
      return frame(
        { folder: step.path, back: "Stop" },
        el(
          "div",
          { class: "sheet-content" },
          el("label", { for: "looking" }, step.path === null ? "Choose the folder…" : "Looking through the folder…"),
          el("progress", { id: "looking" }),
        ),
      );
    case "preview":
      return frame(
        { folder: step.project.projectRoot, back: "Choose another folder" },
        projectPreview(state, step, steps, actions),
      );
    case "begun": {
      const { repo } = step.snapshot;
      // `givenUp` is shared with the setup code and goes by project id. While it holds this
      // project, the button stays disabled, so a drawn page offers no second request.
      const isGoing = givenUp.has(repo.projectId);
      const giveUp = () => steps.giveUp(repo);
      const ask = () =>
        actions.ask({
          title: `Give up ${repo.alias}?`,
          text: "This deletes its machine, if there is one, and what was prepared for it here. Your own files stay as they are.",
          verb: "Give up",
          act: giveUp,
        });
      // If the project has a machine, `giveUp` only says that, so there is nothing to confirm.
      const onclick = findMachine(page, repo) ? giveUp : ask;
      return frame(
        { title: repo.alias, folder: repo.repoRoot, back: "Another project" },
        begunProject(state, step.snapshot, page, actions),
        el("button", { disabled: isGoing, onclick }, isGoing ? "Giving up…" : "Give up…"),
      );
    }
  }

  // The way back is `startOver` in each step, only its label differs. Without `back`, as in the
  // first step, there is no such button. Extra buttons come before it.
  function frame(
    { back, folder, title = "New project" }: { back?: string; folder?: string | null; title?: string },
    content: Child,
    ...buttons: Child[]
  ): Child {
    // Keep the class and the `h1` together: when the stage changes, `showSetup` in
    // project-stages.ts may look for `.new-project h1` to focus it. The `tabindex` of -1 allows
    // that without making the title a tab stop.
    return el(
      "main",
      { class: "sheet new-project", "data-key": step.kind },
      el(
        "header",
        { class: "title-bar" },
        el("h1", { tabindex: -1 }, title),
        folder && el("code", { class: "place" }, showName(folder)),
        buttons,
        back && el("button", { disabled: state.isBusy, onclick: steps.startOver }, back),
      ),
      content,
    );
  }
}

/*
 * Draws the first step of a new project. Without client objects or a signed-in viewer it shows
 * only a hint; otherwise it offers the folder picker, a field for a path and the projects in
 * progress. All three lead into `steps`, whose work changes the state that the next drawing reads.
 */
import type { InProgressLocalSetup } from "@orvane/init-prep/selection/in-progress-setups";
import { type Child, el, slots } from "../dom.ts";
import { ago } from "../format.ts";
import { problemPanel } from "../problem-panel.ts";
import { showName } from "../show-name.ts";
import { signInPrompt } from "../sign-in-prompt.ts";
import { signalFlag } from "../signal-flags.ts";
import type { Actions, PageState } from "../state.ts";
import type { NewProjectActions, NewProjectState } from "./new-project-state.ts";

/** The ways to a project: a folder that is picked or typed, or what was begun earlier. */
export function chooseFolder(
  { begun, isBusy, problem, typedPath }: NewProjectState,
  steps: NewProjectActions,
  { clientObjects, overview }: PageState,
  actions: Actions,
): Child {
  if (clientObjects.length === 0) {
    return frame(
      el("p", {}, "A project comes from a folder on your computer: open this page in the Orvane desktop client."),
    );
  }
  // Only `null` means that nobody is signed in. Before the overview has arrived the value is
  // `undefined`, and people can already choose a folder.
  if (overview?.viewer === null) {
    return frame(signInPrompt(problem?.message ?? "Sign in to bring a project of yours to a machine."));
  }
  return frame(
    slots(problem && problemPanel(problem, actions)),
    el("p", {}, "A machine gets a copy of a folder on this computer. You see what travels before anything happens."),
    el("button", { class: "primary", onclick: steps.pick }, "Choose a folder…"),
    el(
      "form",
      {
        class: "typed-path",
        onsubmit: (event: SubmitEvent) => {
          // Otherwise the browser would submit the form itself and load the page anew, losing the
          // state.
          event.preventDefault();
          // `path` is the input of that name in the form. `required` stops an empty field from
          // getting here, but not one with only spaces.
          steps.type((event.target as HTMLFormElement).path.value);
        },
      },
      el("label", { for: "path" }, "Or type its path"),
      el("input", {
        type: "text",
        id: "path",
        name: "path",
        required: true,
        spellcheck: "false",
        autocomplete: "off",
        value: typedPath,
        placeholder: "~/project",
      }),
      el("button", {}, "Look"),
    ),
    begun &&
      begun.length > 0 &&
      el("section", {}, el("h2", { class: "list-title" }, "In progress"), el("ul", {}, begun.map(setup))),
  );

  // A live lock shows as "In use" in place of the age, yet the button still works; only `isBusy`
  // disables it. Without `updatedAt` there is no age to show.
  function setup({ localLockStatus, repo, updatedAt }: InProgressLocalSetup): Child {
    return el(
      "li",
      { "data-key": repo.projectId },
      el(
        "button",
        { class: "begun", disabled: isBusy, onclick: () => steps.goOn(repo) },
        signalFlag(repo.alias),
        el("strong", {}, repo.alias),
        el("code", { class: "place" }, showName(repo.repoRoot)),
        el("small", {}, localLockStatus === "live" ? "In use" : updatedAt && ago(Date.parse(updatedAt))),
      ),
    );
  }
}

/**
 * Gives the three variants the same container, so that each passes only its content.
 */
function frame(...content: Child[]): Child {
  return el("div", { class: "sheet-content" }, content);
}

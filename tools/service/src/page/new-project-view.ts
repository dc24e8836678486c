/*
 * Draws the sheet on which a project's folder is picked, or a hint to use the desktop client where
 * picking isn't possible. The outcome of the last pick, if there is one, appears below either of
 * them.
 */
import { type Child, el } from "./dom.ts";
import type { Actions, PageState } from "./state.ts";

/** Where a project on this computer begins its way to a machine. */
export function newProjectView({ clientObjects, projectPick }: PageState, actions: Actions): Child {
  // Looks for the one client object that picking needs: other client objects alone don't bring the
  // button.
  const canPick = clientObjects.some(({ name }) => name === "desktopOnboarding");
  return el(
    "main",
    { class: "sheet" },
    el("header", { class: "title-bar" }, el("h1", {}, "New project")),
    el(
      "div",
      { class: "sheet-content" },
      canPick
        ? [
            el("p", {}, "Choose the folder of a project on this computer."),
            el("button", { class: "primary", onclick: actions.pickProject }, "Choose a folder…"),
          ]
        : el("p", {}, "A project comes from a folder on your computer: open this page in the Orvane desktop client."),
      projectPick &&
        el("pre", { class: projectPick.failed ? "result failed" : "result", role: "status" }, projectPick.text),
    ),
  );
}

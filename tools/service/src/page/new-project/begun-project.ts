import { type Child, el } from "../dom.ts";
import { projectChoices } from "../project-choices/project-choices.ts";
import type { Actions } from "../state.ts";
import type { ProjectSnapshot } from "./local-projects.ts";
import type { NewProjectState } from "./new-project-state.ts";
import { problemPanel } from "./problem-panel.ts";
import { untrackedFiles } from "./untracked-files.ts";

/** A project that the client has taken up, until a machine has it or the person gives it up. */
export function begunProject(
  { problem }: NewProjectState,
  { dirtyWorktree, latestError, repo, warnings }: ProjectSnapshot,
  actions: Actions,
): Child {
  return el(
    "div",
    { class: "sheet-content", "data-key": repo.projectId },
    problem && problemPanel(problem, actions),
    latestError && problemPanel({ message: latestError.userMessage ?? latestError.message }, actions),
    el("p", {}, "Begun. You can go on with this project here at any time, also after a restart."),
    warnings.map(({ message, title }) => el("p", {}, el("strong", {}, title), ` ${message}`)),
    projectChoices(repo, actions),
    el(
      "section",
      {},
      el("h2", {}, "Files that aren't in git"),
      el(
        "p",
        {},
        dirtyWorktree?.copyLocalChanges === false
          ? "They stay on this computer, as you left out what isn't committed."
          : "They travel too, but for those that say why they stay here.",
      ),
    ),
    untrackedFiles(repo),
  );
}

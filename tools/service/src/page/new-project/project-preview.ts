/*
 * Draws the form in which the person settles what a machine gets before the setup begins: its
 * name, repositories, other entries and local changes. The choice lives outside: each edit goes to
 * `steps.choose` with only the part that changed, and submitting calls `steps.begin` without
 * arguments. While `isBusy` is true, the fieldset and the start button are disabled. A problem
 * appears in one of two spots, beside the name if it is about the name, otherwise in the footer.
 */
import type { ProjectRootEntry } from "@orvane/init-prep/project/project-root-entries";
import type { ProjectPreview, ProjectRepoPreview } from "@orvane/init-prep/selection/project-preview";
import { checklist } from "../checklist.ts";
import { type Child, el } from "../dom.ts";
import { problemPanel } from "../problem-panel.ts";
import { showName } from "../show-name.ts";
import { signalFlag } from "../signal-flags.ts";
import type { Actions } from "../state.ts";
import { localChanges } from "./local-changes.ts";
import type { NewProjectActions, NewProjectState, Preview } from "./new-project-state.ts";

/**
 * Must have a text for each kind of entry. It shows only where an entry has no caution.
 */
const KINDS = { directory: "Folder", file: "File", symlink: "Link" };

/** What a machine would get of a folder, for the person to choose from. */
export function projectPreview(
  { isBusy, problem }: NewProjectState,
  { choice, dirtyWorktree, project }: Preview,
  steps: NewProjectActions,
  actions: Actions,
): Child {
  // If the root is a repository itself, the form reads `repos[0]` unchecked and offers no choice
  // of repositories. The list must then start with the root's own repository.
  const { availableProjectRootEntries: entries, availableRepos: repos, projectRoot } = project;
  return el(
    "form",
    {
      class: "preview",
      "data-key": projectRoot,
      onsubmit: (event: SubmitEvent) => {
        // Keeps the browser from sending the form itself, which would load another page in place
        // of this one.
        event.preventDefault();
        steps.begin();
      },
    },
    el(
      "fieldset",
      { class: "sheet-content", disabled: isBusy },
      project.ancestorProject &&
        el("p", {}, "This folder lies in another project: ", showName(project.ancestorProject.projectRoot)),
      nameField(),
      project.projectRootIsGitRepo
        ? [
            el("section", {}, el("h2", {}, "Repository"), el("p", {}, describeRepo(repos[0]!, project))),
            project.skippedRepos.length > 0 && nestedRepos(project),
          ]
        : checklist({
            title: "Repositories",
            items: repos.map((repo) => ({ id: repo.relPath, label: repo.relPath, facts: describeRepo(repo, project) })),
            chosen: choice.repos,
            onChoose: (chosen) => steps.choose({ repos: chosen }),
          }),
      rootEntries(
        "Beside them",
        entries.filter(({ caution }) => caution === null),
      ),
      rootEntries(
        "Left out, unless you tick them",
        entries.filter(({ caution }) => caution !== null),
      ),
      entries.some(({ skippedRepoReason }) => skippedRepoReason !== null) &&
        el(
          "p",
          {},
          "A repository that you tick there travels as a plain folder: without its history, and with the files that git ignores.",
        ),
      dirtyWorktree &&
        localChanges(dirtyWorktree, choice.takesChanges, (takesChanges) => steps.choose({ takesChanges })),
      el(
        "section",
        {},
        el("h2", {}, "Stays on this computer"),
        el("p", {}, "Folders with dependencies, caches or build output, such as node_modules."),
        el("p", {}, "In the next steps, you decide whether other files that git ignores go along, such as .env."),
      ),
    ),
    el(
      "footer",
      { class: "preview-end" },
      problem && !problem.isAboutName && problemPanel(problem, actions),
      el("button", { class: "primary", disabled: isBusy || problem !== null }, isBusy ? "Starting…" : "Start"),
      el("small", {}, "Nothing is written into the folder before that."),
    ),
  );

  // Draws one of two checklists that edit the same `choice.rootEntries`: entries without a
  // caution, and those with one. An empty list gets no heading.
  function rootEntries(title: string, listed: readonly ProjectRootEntry[]): Child {
    const isListed = (name: string) => listed.some(({ relPath }) => relPath === name);
    // Parts the ticked names into those that this list shows and the rest. With `a` and `b` ticked
    // and a list of `a` and `c`, `here` is `a` and `elsewhere` is `b`.
    const [here, elsewhere] = [choice.rootEntries.filter(isListed), choice.rootEntries.filter((it) => !isListed(it))];
    if (listed.length === 0) return null;
    return checklist({
      title,
      items: listed.map((entry) => ({ id: entry.relPath, label: entry.relPath, facts: describeEntry(entry) })),
      chosen: here,
      // The new array replaces the whole choice, so the other list's ticks have to go along. In
      // the example, ticking `c` sends `b`, `a` and `c`; without `elsewhere`, `b` would lose its
      // tick.
      onChoose: (chosen) => steps.choose({ rootEntries: [...elsewhere, ...chosen] }),
    });
  }

  function nameField(): Child {
    // The footer skips exactly the problems that this picks, so none shows twice.
    const complaint = problem?.isAboutName ? problem : null;
    // The note stays in place even when it is empty. So `aria-describedby` has its target, and
    // screen readers already know the status region when a complaint appears in it.
    return el(
      "section",
      { class: "machine-name" },
      el("label", { for: "name" }, "Name of the machine"),
      signalFlag(choice.name),
      el("input", {
        type: "text",
        id: "name",
        value: choice.name,
        spellcheck: "false",
        autocomplete: "off",
        "aria-invalid": String(complaint !== null),
        "aria-describedby": "name-note",
        oninput: (event: Event) => steps.choose({ name: (event.target as HTMLInputElement).value }),
      }),
      el(
        "small",
        { id: "name-note", role: "status", class: complaint && "failed" },
        complaint && [complaint.message, complaint.action].filter(Boolean).join(" "),
      ),
    );
  }
}

function describeRepo(
  { caution, defaultBranch, origin, relPath }: ProjectRepoPreview,
  { standaloneChildProjects }: ProjectPreview,
): Child {
  // Compares paths, so a repository counts as a project of its own if a standalone child project
  // has the same `relPath`. That only adds a remark.
  const isProject = standaloneChildProjects.some((child) => child.relPath === relPath);
  // The parts are joined without a separator, so each one after the first brings its own leading
  // space.
  return el(
    "small",
    { class: "facts" },
    origin ? showName(origin) : "Only on this computer",
    defaultBranch && [" ", showName(defaultBranch)],
    isProject && " Also a project of its own",
    caution && ` ${caution}`,
  );
}

function describeEntry({ caution, kind }: ProjectRootEntry): Child {
  return el("small", { class: "facts" }, caution ?? KINDS[kind]);
}

/**
 * The caller checks that there are skipped repositories. With none, this would show a heading and
 * an explanation above an empty list.
 */
function nestedRepos({ skippedRepos }: ProjectPreview): Child {
  return el(
    "section",
    {},
    el("h2", {}, "Repositories inside it"),
    el("p", {}, "Submodules travel with it. Others stay on this computer."),
    el(
      "ul",
      {},
      skippedRepos.map(({ relPath }) => el("li", {}, showName(relPath))),
    ),
  );
}

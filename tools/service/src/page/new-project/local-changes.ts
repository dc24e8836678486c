/*
 * Draws the preview's section on uncommitted work: one checkbox for taking it along, and a folding
 * list of paths for each kind of change. The caller holds the choice: a click hands `onChoose` the
 * opposite of `areTaken`.
 */
import type { DirtyWorktreeState } from "@orvane/init-prep/git/path-preview";
import { type Child, el } from "../dom.ts";
import { showName } from "../show-name.ts";

/** What the repositories hold beyond their commits, and whether it travels. */
export function localChanges(
  changes: DirtyWorktreeState,
  areTaken: boolean,
  onChoose: (areTaken: boolean) => unknown,
): Child {
  // Filters by count, not by paths, because the paths are only a preview. With a count of 12 and 5
  // paths, the list ends in "and 7 more". If all counts are 0, the checkbox goes too.
  const kinds = [
    { title: "staged", count: changes.stagedPathCount, paths: changes.stagedPathPreview },
    { title: "changed", count: changes.unstagedPathCount, paths: changes.unstagedPathPreview },
    { title: "new", count: changes.untrackedPathCount, paths: changes.untrackedPathPreview },
  ].filter(({ count }) => count > 0);
  return el(
    "section",
    {},
    el("h2", { class: "list-title" }, "Not committed"),
    kinds.length === 0
      ? el("p", {}, "Nothing.")
      : el(
          "label",
          { class: "choice" },
          el("input", { type: "checkbox", checked: areTaken, onchange: () => onChoose(!areTaken) }),
          "Take it along",
        ),
    kinds.map(({ count, paths, title }) =>
      el(
        "details",
        { class: "changes", "data-key": title },
        el("summary", {}, `${count.toLocaleString("en")} ${title}`),
        el(
          "ul",
          {},
          paths.map((path) => el("li", {}, el("code", {}, showName(path)))),
          count > paths.length && el("li", {}, `and ${(count - paths.length).toLocaleString("en")} more`),
        ),
      ),
    ),
  );
}

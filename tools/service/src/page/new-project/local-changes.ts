import type { DirtyWorktreeState } from "@orvane/init-prep/git/path-preview";
import { type Child, el } from "../dom.ts";
import { showName } from "./show-name.ts";

/** What the repositories hold beyond their commits, and whether it travels. */
export function localChanges(
  changes: DirtyWorktreeState,
  areTaken: boolean,
  onChoose: (areTaken: boolean) => unknown,
): Child {
  const kinds = [
    { title: "Staged", count: changes.stagedPathCount, paths: changes.stagedPathPreview },
    { title: "Changed", count: changes.unstagedPathCount, paths: changes.unstagedPathPreview },
    { title: "New", count: changes.untrackedPathCount, paths: changes.untrackedPathPreview },
  ].filter(({ count }) => count > 0);
  return el(
    "section",
    {},
    el("h2", { class: "list-title" }, "Not committed"),
    kinds.length === 0
      ? el("p", {}, "Nothing. All that git tracks is committed.")
      : el(
          "label",
          { class: "choice" },
          el("input", { type: "checkbox", checked: areTaken, onchange: () => onChoose(!areTaken) }),
          "Take it along",
          el(
            "small",
            {},
            kinds.map(({ count, title }) => `${count.toLocaleString("en")} ${title.toLowerCase()}`).join(", "),
          ),
        ),
    kinds.map(({ count, paths, title }) =>
      el(
        "details",
        { class: "changes", "data-key": title },
        el("summary", {}, `${title} files`),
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

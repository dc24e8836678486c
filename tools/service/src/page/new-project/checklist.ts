/*
 * Draws a list of paths with checkboxes that holds no selection of its own. Each click computes
 * the whole new selection and hands it to `onChoose`; the ticks change for good once the caller
 * draws again with a new `chosen`.
 */
import { type Child, el } from "../dom.ts";
import { showName } from "./show-name.ts";

export interface ChecklistItem {
  relPath: string;
  facts: Child;
}

/** Things of a folder, of which the ticked ones travel. */
export function checklist({
  chosen,
  items,
  onChoose,
  title,
}: {
  chosen: readonly string[];
  items: readonly ChecklistItem[];
  onChoose(chosen: string[]): unknown;
  title: string;
}): Child {
  // Filters `items`, so the result keeps their order and drops chosen paths that are no longer
  // listed.
  const choose = (isChosen: (relPath: string) => boolean) =>
    onChoose(items.map(({ relPath }) => relPath).filter(isChosen));
  // Compares only counts, which relies on `chosen` having no duplicates and no paths from outside
  // `items`.
  const areAll = chosen.length === items.length;
  return el(
    "section",
    {},
    el(
      "header",
      { class: "list-title" },
      el("h2", {}, title),
      el("small", {}, `${chosen.length} of ${items.length}`),
      items.length > 1 &&
        el("button", { type: "button", class: "plain", onclick: () => choose(() => !areAll) }, areAll ? "None" : "All"),
    ),
    el(
      "ul",
      {},
      items.map(({ facts, relPath }) =>
        el(
          "li",
          { "data-key": relPath },
          el(
            "label",
            { class: "choice" },
            el("input", {
              type: "checkbox",
              checked: chosen.includes(relPath),
              // Flips this path and keeps the others. With `a` chosen, a click on `b` gives `a`
              // and `b`; a click on `a` gives an empty list.
              onchange: () => choose((other) => chosen.includes(other) !== (other === relPath)),
            }),
            showName(relPath),
            facts,
          ),
        ),
      ),
    ),
  );
}

/*
 * Renders a titled list of checkboxes whose state belongs to the caller. Each change passes the
 * complete new choice to `onChoose`, and ticks follow from the `chosen` of the next render.
 */
import { type Child, el } from "./dom.ts";
import { showName } from "./show-name.ts";

export interface ChecklistItem {
  id: string;
  label: string;
  facts: Child;
}

/** A list from which people tick what travels to the machine. */
export function checklist({
  chosen,
  items,
  limit = items.length,
  onChoose,
  onShowMore,
  title,
}: {
  chosen: readonly string[];
  items: readonly ChecklistItem[];
  /** How many items a long list shows until the person asks for more. */
  limit?: number;
  onChoose(chosen: string[]): unknown;
  onShowMore?(): unknown;
  title: string;
}): Child {
  // Filters all items, even those beyond `limit`, so hidden choices survive a click and "All"
  // includes them. The result has the order of `items`, and drops ids that aren't among them.
  const choose = (isChosen: (id: string) => boolean) => onChoose(items.map(({ id }) => id).filter(isChosen));
  // Compares only the counts, so `chosen` must hold ids from `items`, each once.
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
      items.slice(0, limit).map(({ facts, id, label }) =>
        el(
          "li",
          { "data-key": id },
          el(
            "label",
            { class: "choice" },
            el("input", {
              type: "checkbox",
              checked: chosen.includes(id),
              // Flips the clicked id and leaves the others as they were. With a and b chosen, a
              // click on b keeps a (true, false) and drops b (true, true).
              onchange: () => choose((other) => chosen.includes(other) !== (other === id)),
            }),
            showName(label),
            facts,
          ),
        ),
      ),
    ),
    limit < items.length && el("button", { type: "button", onclick: onShowMore }, "Show more"),
  );
}

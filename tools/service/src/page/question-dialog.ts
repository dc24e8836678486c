import { type Child, el } from "./dom.ts";
import type { Actions, Question } from "./state.ts";

/**
 * Asks for confirmation before something is lost. The caller adds it to the page, then opens it with `showModal`.
 * Closing it returns the focus to where it was before.
 */
export function questionDialog({ title, text, verb, act }: Question, { ask }: Actions): Child {
  return el(
    "dialog",
    { class: "question", "aria-label": title, "data-key": title, oncancel: end },
    el("h2", {}, title),
    el("p", { class: "question-text" }, text),
    el(
      "footer",
      { class: "question-answers" },
      el("button", { onclick: end }, "Cancel"),
      el(
        "button",
        {
          class: "primary",
          onclick: (event: MouseEvent) => {
            end(event);
            act();
          },
        },
        verb,
      ),
    ),
  );

  /** Doesn't wait for the dialog's `close` event: by then, the dialog may show the next question. */
  function end({ target }: Event): void {
    (target as Element).closest("dialog")!.close();
    ask(null);
  }
}

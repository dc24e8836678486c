import { type Child, el } from "./dom.ts";
import type { Actions, Question } from "./state.ts";

/**
 * Asks before something is lost. Once it stands in the page, `showModal` brings it up. Closed, it gives the keyboard back
 * to whoever had it.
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

  /** At once: when the dialog itself tells of its end, the next question may stand there. */
  function end({ target }: Event): void {
    (target as Element).closest("dialog")!.close();
    ask(null);
  }
}

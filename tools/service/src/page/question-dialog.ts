import { type Child, el } from "./dom.ts";
import type { Actions, Question } from "./state.ts";

/** Asks before something is lost. Once it stands in the page, `showModal` brings it up. */
export function questionDialog({ title, text, verb, act }: Question, { ask }: Actions): Child {
  return el(
    "dialog",
    { class: "question", "data-key": title, onclose: () => ask(null) },
    el("h2", {}, title),
    el("p", { class: "question-text" }, text),
    el(
      "footer",
      { class: "question-answers" },
      el("button", { onclick: () => ask(null) }, "Cancel"),
      el(
        "button",
        {
          class: "primary",
          onclick: () => {
            ask(null);
            act();
          },
        },
        verb,
      ),
    ),
  );
}

import { type Child, el } from "./dom.ts";
import type { Actions, Question } from "./state.ts";

/**
 * Asks before something is lost. Once it stands in the page, `showModal` brings it up. Closed, it gives the keyboard back
 * to whoever had it.
 */
export function questionDialog({ title, text, verb, act }: Question, { ask }: Actions): Child {
  return el(
    "dialog",
    { class: "question", "aria-label": title, "data-key": title, onclose },
    el("h2", {}, title),
    el("p", { class: "question-text" }, text),
    el(
      "footer",
      { class: "question-answers" },
      el("button", { onclick: close }, "Cancel"),
      el(
        "button",
        {
          class: "primary",
          onclick: (event: MouseEvent) => {
            close(event);
            act();
          },
        },
        verb,
      ),
    ),
  );

  function onclose({ target }: Event): void {
    const dialog = target as HTMLDialogElement;
    // The page hears of it later, and may have the next question by then.
    if (dialog.isConnected && !dialog.open) ask(null);
  }
}

function close({ target }: MouseEvent): void {
  (target as Element).closest("dialog")!.close();
}

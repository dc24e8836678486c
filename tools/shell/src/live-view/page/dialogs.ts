/*
 * Keeps the page's modal dialogs in step with the scenes it is given. Each scene yields a map of
 * wanted dialogs by key, which is compared with the open ones: first the unwanted are closed and
 * removed, then the missing are made and shown. An answer to a question goes to the client over
 * the link, and the dialog stays until a scene comes without it. Error boxes are dismissed here on
 * the page, so their keys are remembered as read.
 */
import type { DialogAnswer, DialogState } from "../../system/dialogs.ts";
import type { Scene } from "../scene.ts";
import { el } from "./dom.ts";
import { createFolderPicker } from "./folder-picker.ts";
import type { Link } from "./link.ts";

/** Shows what the client asks, one dialog for each question. */
export function createDialogs(link: Link, onClosed: () => void): (scene: Scene) => void {
  const open = new Map<string, HTMLDialogElement>();
  const readErrors = new Set<string>();

  return ({ dialogs, errorBoxes }) => {
    // The values are functions, so a dialog is built only when its key isn't open yet. One that is
    // open keeps its element, and with it a ticked checkbox or a chosen file.
    const wanted = new Map(dialogs.map((state) => [`dialog ${state.id}`, () => ask(state)]));
    for (const [index, box] of errorBoxes.entries()) {
      const key = `error ${index}`;
      if (!readErrors.has(key)) wanted.set(key, () => tellError(box, () => readErrors.add(key)));
    }
    for (const [key, dialog] of open) {
      if (wanted.has(key)) continue;
      open.delete(key);
      dialog.close();
      dialog.remove();
      onClosed();
    }
    for (const [key, make] of wanted) {
      if (open.has(key)) continue;
      const dialog = make();
      open.set(key, dialog);
      // The dialog must be in the document first, as showModal throws on an element that isn't
      // connected.
      document.body.append(dialog);
      dialog.showModal();
    }
  };

  function ask(state: DialogState): HTMLDialogElement {
    const answer = (given: DialogAnswer) => link.post("answerDialog", state.id, given);
    const dialog = state.kind === "open" ? createFolderPicker(state.options, link, answer) : askButton(state, answer);
    dialog.oncancel = (event) => {
      // Without this, Escape would close the dialog here before the client has taken the answer.
      event.preventDefault();
      answer("cancel");
    };
    return dialog;
  }

  function tellError({ title, content }: Scene["errorBoxes"][number], onRead: () => void): HTMLDialogElement {
    const dialog = messageBox("error", title, content);
    // The element stays in the map of open dialogs until the next scene, which no longer wants its
    // key and removes it.
    const close = () => {
      onRead();
      dialog.close();
      onClosed();
    };
    dialog.append(el("footer", {}, el("button", { className: "push primary", onclick: close }, "OK")));
    dialog.oncancel = close;
    return dialog;
  }
}

function askButton(
  { options }: DialogState & { kind: "message" },
  answer: (given: DialogAnswer) => void,
): HTMLDialogElement {
  const { buttons = [], checkboxLabel, defaultId = 0, detail, message, type } = options;
  const dialog = messageBox(type, message, detail);
  const checkbox = el("input", { type: "checkbox" });
  if (checkboxLabel) dialog.append(el("label", { className: "check" }, checkbox, checkboxLabel));
  // The index is taken before the order is reversed, so defaultId still counts from the first
  // button. With "Save" and "Cancel" and defaultId 0, "Save" is primary and ends up on the right.
  const choices = (buttons.length ? buttons : ["OK"]).map((button, index) =>
    el(
      "button",
      {
        className: index === defaultId ? "push primary" : "push",
        autofocus: index === defaultId,
        onclick: () => answer({ button, checkboxChecked: checkbox.checked }),
      },
      button,
    ),
  );
  // Puts the first button at the right end, where people look for it.
  dialog.append(el("footer", {}, ...choices.reverse()));
  return dialog;
}

function messageBox(type = "none", message: string, detail = ""): HTMLDialogElement {
  return el(
    "dialog",
    { className: `message ${type}`, ariaLabel: message },
    el("h2", {}, message),
    detail && el("p", {}, detail),
  );
}

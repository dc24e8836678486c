/*
 * Builds the form for a file's text, keeping nothing of its own: typing, saving, closing and
 * taking the file again all go to the given actions.
 */
import { type Child, el } from "../dom.ts";
import type { FileActions } from "./create-file-actions.ts";
import type { EditedFile } from "./edited-files.ts";

/** A form in which people edit the machine's copy of a file. */
export function fileEditor(file: EditedFile, actions: FileActions): Child {
  const text = el("textarea", {
    ...{ spellcheck: "false", rows: 12, "aria-label": file.title },
    oninput: (event: Event) => actions.type((event.target as HTMLTextAreaElement).value),
  });
  // Sets only a text field's initial text, which the browser ignores once someone has typed.
  // Replaced text therefore needs a new field, hence the version in the form's key.
  text.textContent = file.content;
  return el(
    "form",
    {
      class: "file-editor",
      "data-key": `${file.id} ${file.version}`,
      onsubmit(event: SubmitEvent) {
        // Otherwise the browser would submit the form itself and load a page.
        event.preventDefault();
        void actions.save(file);
      },
    },
    el("small", {}, "This is the machine's copy. Your own file stays as it is."),
    text,
    el(
      "footer",
      {},
      el("button", { class: "primary" }, "Save"),
      el("button", { type: "button", onclick: actions.close }, "Cancel"),
      el("button", { type: "button", class: "plain", onclick: () => actions.reset(file) }, "Take my file again"),
    ),
  );
}

/*
 * Builds a folded form that asks what a scan missed and hands the answer to the caller, then
 * empties and folds itself.
 */
import { type Child, el } from "../dom.ts";

export const LOSES_EDITS = "Found files are copied anew, without your changes to them.";

/** Asks for feedback to a scan, which then goes on from where it ended. */
export function rescanForm({
  key,
  label,
  note,
  onRescan,
  placeholder,
}: {
  /**
   * Goes into the form's key and the text field's id, so it must differ between the forms on a
   * page.
   */
  key: string;
  label: string;
  note?: string;
  onRescan(feedback: string): unknown;
  placeholder?: string;
}): Child {
  return el(
    "details",
    {
      class: "rescan again",
      "data-key": `rescan-${key}`,
      ontoggle({ target }: ToggleEvent) {
        const details = target as HTMLDetailsElement;
        // The event also comes on folding, when nothing should take the focus.
        if (details.open) details.querySelector("textarea")!.focus();
      },
    },
    el("summary", {}, label),
    el(
      "form",
      {
        onsubmit(event: SubmitEvent) {
          event.preventDefault();
          const form = event.target as HTMLFormElement;
          // Read before the reset, which empties the field. The field is required, so the browser
          // doesn't submit it empty.
          onRescan(form.feedback.value);
          form.reset();
          form.closest("details")!.open = false;
        },
      },
      el("label", { for: `feedback-${key}` }, "What did it miss, or get wrong?"),
      el("textarea", { id: `feedback-${key}`, name: "feedback", required: true, rows: 2, placeholder }),
      note && el("small", {}, note),
      el("button", {}, "Scan again"),
    ),
  );
}

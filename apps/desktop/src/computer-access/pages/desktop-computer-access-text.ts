import { escapeHtml } from "../../foundation/escape-html.ts";
import { describeDisplayText } from "../presentation/display-text.ts";

export { describeDisplayText, previewDisplayText } from "../presentation/display-text.ts";

/** HTML of a text that an agent wrote or chose, with a highlighted token for each hidden character. */
export function renderDisplayTextHtml(text: string): string {
  return describeDisplayText(text)
    .parts.map(({ kind, value }) =>
      kind === "escape" ? `<span class="escape">${escapeHtml(value)}</span>` : escapeHtml(value),
    )
    .join("");
}

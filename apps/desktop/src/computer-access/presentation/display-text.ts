export interface DisplayTextDescription {
  /** Joined, they are the text with an escape such as "\u{200B}" for each hidden character. */
  parts: DisplayTextPart[];
  hasEscapes: boolean;
  lineCount: number;
}

export interface DisplayTextPart {
  kind: "escape" | "text";
  value: string;
}

/**
 * Controls, format characters, lone surrogates, and every separator except the line feed, the tab and the plain space.
 * Also invisible letters and symbols, and variation selectors without a character to modify: a series of them can
 * encode any text.
 */
const HIDDEN_CHARACTER =
  /([[\p{Cc}\p{Cf}\p{Cs}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]--[\n\t \p{Variation_Selector}]]|(?<=^|[\n\t \p{Variation_Selector}])\p{Variation_Selector})/v;

/** Makes visible what would not show on a screen, so that nobody allows a text that they haven't seen. */
export function describeDisplayText(text: string): DisplayTextDescription {
  const parts = text
    .split(HIDDEN_CHARACTER)
    .map(
      (value, index): DisplayTextPart =>
        index % 2 === 1 ? { kind: "escape", value: escapeToken(value) } : { kind: "text", value },
    )
    .filter(({ value }) => value !== "");
  return { parts, hasEscapes: parts.some(({ kind }) => kind === "escape"), lineCount: countLines(text) };
}

/** One line for notifications and menus. */
export function previewDisplayText(text: string, maxLength = 60): string {
  const [subject = "", ...others] = text.split("\n").flatMap((line) => line.trim() || []);
  const preview = describeDisplayText(subject)
    .parts.map(({ value }) => value)
    .join("");
  if (preview.length <= maxLength && others.length === 0) return preview;
  const kept = preview.slice(0, Math.max(1, maxLength - 1));
  // Removes half of an emoji, which the cut may have left.
  return `${kept.replace(/\p{Cs}$/u, "").trimEnd()}…`;
}

function escapeToken(character: string): string {
  const code = character.codePointAt(0)!.toString(16).toUpperCase();
  return `\\u{${code.padStart(4, "0")}}`;
}

function countLines(text: string): number {
  let end = text.length;
  while (text[end - 1] === "\n") end--;
  return text.slice(0, end).split("\n").length;
}

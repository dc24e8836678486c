const SNIPPET_MAX_CHARS = 180;

/** Shortens a text to one line for people to look at. Returns null if it has only white space. */
export function cropSnippet(value: unknown): string | null {
  if (typeof value !== "string") return null;
  let text = "";
  // Word by word: messages are long, and only their start is wanted.
  for (const [word] of value.matchAll(/\S+/g)) {
    text += text && " ";
    text += word;
    if (text.length > SNIPPET_MAX_CHARS) {
      const start = text.slice(0, SNIPPET_MAX_CHARS - 1).replace(/[\uD800-\uDBFF]$/, "");
      return `${start.toWellFormed()}...`;
    }
  }
  // Agents may cut a text in the middle of a character. Strict parsers refuse JSON with half a character.
  return text.toWellFormed() || null;
}

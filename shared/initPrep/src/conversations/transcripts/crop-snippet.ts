const SNIPPET_MAX_CHARS = 180;

/** A text in one short line for people to look at; null when nothing of it can be seen. */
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
  // Strict readers refuse JSON with half characters, which agents leave where they cut a text.
  return text.toWellFormed() || null;
}

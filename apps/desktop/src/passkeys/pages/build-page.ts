/*
 * Puts the passkey pages' content into one shared layout and style. Content is inserted unescaped,
 * so a caller has to escape outside text first, as the approval page does with the origin.
 */
import { buildQuestionPage } from "../../question-windows/build-question-page.ts";

/** `content` is HTML. */
export function buildPage({ content, title }: { content: string; title: string }): string {
  return buildQuestionPage({ body: `<main>${content}</main>`, bodyClass: "arming", style: STYLE, title });
}

/**
 * Read only when `buildPage` is called, which is why it may stand below it. In `light-dark()` the
 * light colour comes first. The footer's automatic top margin pushes it to the bottom of the
 * full-height column.
 */
const STYLE = `
:root {
  --text: light-dark(#18181b, #fafafa);
  --muted: light-dark(#52525b, #a1a1aa);
  --line: light-dark(#d4d4d8, #3f3f46);
  --secondary: light-dark(#f4f4f5, #27272a);
  --warning: light-dark(#fff7ed, #292524);
  --warning-line: light-dark(#fed7aa, #7c2d12);
}
main { display: flex; flex-direction: column; gap: 12px; min-height: 100vh; padding-top: 16px; }
main > * { margin: 0 16px; }
main > p { color: var(--muted); }
.origin {
  padding: 8px 10px;
  border: 1px solid var(--line);
  border-radius: var(--radius);
  background: var(--secondary);
  font: 12px / 18px ui-monospace, Menlo, Consolas, "Liberation Mono", monospace;
  word-break: break-all;
  user-select: text;
}
main > .warning { color: light-dark(#7c2d12, #fed7aa); font-weight: 500; }
main > footer { margin: auto 0 0; }
/* Wraps long names: cut off, two accounts could look the same. */
main > button { height: auto; padding-block: 5px; white-space: normal; overflow-wrap: anywhere; }
footer p { margin-right: auto; color: var(--muted); }
button { border-color: var(--line); background: var(--secondary); }
button.filled { border-color: var(--text); background: var(--text); color: var(--background); }
button:hover:enabled { opacity: 0.88; }
`;

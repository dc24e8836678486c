/**
 * Styles all pages that `buildDocument` makes, by the class names that their markup uses. Width
 * follows the classes on `main`: 560px by default, 500px for an approval and 380px for its card,
 * which the click handler toggles. Colors such as `--muted` and the line variables such as
 * `--first` are set elsewhere. The "More below" label takes no room, because its negative margin
 * equals its height: 1px border, 1px padding and an 18px line make 20px, and in `pre` 1 + 7 + 18 +
 * 10 make 36px. The 74px of `.path` are three 18px lines plus that label.
 */
export const PAGE_STYLE = `
:root {
  --code: light-dark(#f6f6f7, #111113);
  --warning: light-dark(#fff6e0, #33280f);
  --warning-line: light-dark(#e3b341, #8a6a1c);
}
/* Only "main" scrolls. Zoomed, it can be a fraction of a pixel too wide, which would add scrollbars here. */
html { overflow: hidden; }
main { width: 560px; max-height: 100vh; overflow: hidden auto; container-type: scroll-state; }
/* The width without a scrollbar. A scrollbar would narrow the text, which then wraps and needs the scrollbar. */
main > * { width: var(--room, auto); }
main.approval { width: 500px; }
main.approval.card { width: 380px; }
.frameless::after {
  position: fixed;
  inset: 0;
  border: 1px solid light-dark(#c4c4cb, #4a4a52);
  border-radius: 8px;
  pointer-events: none;
  content: "";
}
section, .facts { display: grid; grid-template-columns: minmax(0, 1fr); gap: 12px; }
section { padding-top: 16px; }
section > * { margin: 0 16px; }
.facts > * { margin: 0; }
h1, p { overflow-wrap: anywhere; }
.note { color: var(--muted); font-size: 12px; line-height: 18px; }
.warning { display: flex; gap: 8px; }
.pairing-code {
  font: 600 32px / 40px ui-monospace, Menlo, Consolas, "Liberation Mono", monospace;
  letter-spacing: 0.3em;
  user-select: text;
}

/* Rows */
dl { display: grid; gap: 6px; }
dl div { display: grid; grid-template-columns: 72px minmax(0, 1fr); }
dl .subject { grid-template-columns: minmax(0, 1fr); gap: 4px; margin-bottom: 2px; }
dt { color: var(--muted); }
dd { margin: 0; overflow-wrap: anywhere; user-select: text; }
dd small { color: var(--muted); font-size: 12px; white-space: nowrap; }
.one-line { display: flex; gap: 4px; white-space: nowrap; }
.one-line span { overflow: hidden; text-overflow: ellipsis; }

/* Keeps an agent's text from pushing the rest out of sight, and from reordering the text around it. */
.said {
  display: inline-block;
  max-width: 100%;
  max-height: 80px;
  vertical-align: bottom;
  unicode-bidi: isolate;
  overflow-y: auto;
  container-type: scroll-state;
}
pre {
  max-height: 132px;
  margin: 0;
  padding: 8px 10px;
  border: 1px solid var(--line);
  border-radius: var(--radius);
  background: var(--code);
  overflow-y: auto;
  container-type: scroll-state;
}
/* Characters keep their stored order and have no ligatures, so that a command reads as it runs. */
pre, pre span, .path {
  direction: ltr;
  font: 12px / 18px ui-monospace, Menlo, Consolas, "Liberation Mono", monospace;
  font-variant-ligatures: none;
  overflow-wrap: anywhere;
  unicode-bidi: bidi-override;
  white-space: break-spaces;
}
/* Three whole lines and the label "More below". */
.path { max-height: 74px; }
pre .chunk { display: block; content-visibility: auto; contain-intrinsic-height: auto calc(var(--lines) * 18px); }
/* "content-visibility" scopes counters to the chunk, so each starts at its own first line. */
pre .chunk > :first-child { counter-set: line var(--first); }
/* Line numbers tell a wrapped line from two lines. */
pre .numbered { display: block; padding-left: var(--numbers); counter-increment: line; }
pre .numbered::before {
  float: left;
  width: var(--numbers);
  margin-left: calc(-1 * var(--numbers));
  color: var(--muted);
  content: counter(line) / "";
  user-select: none;
}
.escape { color: var(--error); font-weight: 700; }
@container scroll-state(scrollable: bottom) {
  /* The label "More below" is as wide as the text, so that it covers a whole line and not just some words. */
  pre::after, .said::after, footer::before {
    position: sticky;
    bottom: 0;
    display: block;
    margin-top: -20px;
    border-top: 1px solid var(--line);
    padding-top: 1px;
    background: var(--background);
    font: 11px / 18px -apple-system, "Segoe UI", "Liberation Sans", system-ui, sans-serif;
    text-align: end;
    content: "More below" / "";
  }
  pre::after { bottom: -12px; margin: -36px -10px 0; padding: 7px 10px 10px; background: var(--code); }
  footer::before { position: absolute; inset: auto 0 100%; padding: 0 16px; }
}
::-webkit-scrollbar { width: 10px; }
::-webkit-scrollbar-thumb {
  border: 2px solid transparent;
  border-radius: 5px;
  background: color-mix(in srgb, var(--text) 35%, transparent) content-box;
}

/* Buttons */
.links { display: flex; flex-wrap: wrap; gap: 4px 16px; }
.links button, .details button { height: 24px; padding: 0; border: 0; color: var(--muted); font-size: 12px; }
.links button { text-decoration: underline; text-underline-offset: 2px; }
.links button:hover, .details button:hover { background: none; color: var(--text); }
.details { display: flex; align-items: center; justify-content: space-between; color: var(--muted); font-size: 12px; }
svg { fill: none; stroke: currentColor; stroke-width: 1.6; }
.details svg { width: 10px; height: 10px; margin-left: 5px; }
.warning svg { flex: none; width: 16px; height: 16px; margin-top: 2px; }
.queue { white-space: nowrap; }
section > footer { margin: 0; }
`;

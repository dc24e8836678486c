/**
 * The styles that all of the client's own pages share. Pages that are built as text contain them; pages on disk link to
 * `page-look.css`, which the build creates from them.
 */
export const PAGE_LOOK = `
:root {
  color-scheme: light dark;
  --background: light-dark(#ffffff, #18181b);
  --text: light-dark(#18181b, #f4f4f5);
  --muted: light-dark(#5f5f68, #a5a5ae);
  --line: light-dark(#e0e0e4, #2e2e33);
  --edge: light-dark(#84848e, #77777f);
  --hover: light-dark(#f4f4f5, #27272b);
  --accent: light-dark(#14233a, #fdc82f);
  --on-accent: light-dark(#ffffff, #14233a);
  --error: light-dark(#b42318, #ff8f85);
  --radius: 7px;
}
* { box-sizing: border-box; }
[hidden] { display: none; }
body {
  margin: 0;
  color: var(--text);
  font: 13px / 20px -apple-system, "Segoe UI", "Liberation Sans", system-ui, sans-serif;
  -webkit-font-smoothing: antialiased;
  cursor: default;
  user-select: none;
}
h1, h2, h3, p { margin: 0; font-size: inherit; }
h1 { font-size: 14px; font-weight: 600; }
button {
  height: 30px;
  padding: 0 14px;
  border: 1px solid transparent;
  border-radius: var(--radius);
  background: none;
  color: inherit;
  font: inherit;
  font-weight: 500;
  white-space: nowrap;
}
button:where(:hover:enabled) { background: var(--hover); }
button.outlined { border-color: var(--edge); }
button.filled { background: var(--accent); color: var(--on-accent); }
button.filled:where(:hover:enabled) { background: color-mix(in srgb, var(--accent) 88%, var(--text)); }
button:active:enabled { background-image: linear-gradient(color-mix(in srgb, currentcolor 12%, transparent) 0 0); }
::placeholder { color: var(--muted); }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
`;

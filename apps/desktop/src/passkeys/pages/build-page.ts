import { buildQuestionPage } from "../../question-windows/build-question-page.ts";

const DARK = {
  background: "#18181b",
  foreground: "#fafafa",
  muted: "#a1a1aa",
  border: "#3f3f46",
  secondary: "#27272a",
  "warning-background": "#292524",
  "warning-border": "#7c2d12",
  "warning-text": "#fed7aa",
};
const LIGHT: typeof DARK = {
  background: "#ffffff",
  foreground: "#18181b",
  muted: "#52525b",
  border: "#d4d4d8",
  secondary: "#f4f4f5",
  "warning-background": "#fff7ed",
  "warning-border": "#fed7aa",
  "warning-text": "#7c2d12",
};

/** `content` is HTML. */
export function buildPage({ content, dark, title }: { content: string; dark: boolean; title: string }): string {
  const colors = Object.entries(dark ? DARK : LIGHT).map(([name, color]) => `--${name}: ${color};`);
  const style = `:root { ${colors.join(" ")} }\n${STYLE}`;
  return buildQuestionPage({ body: content, bodyClass: "arming", dark, style, title });
}

const STYLE = `* { box-sizing: border-box; margin: 0; }
body {
  display: flex;
  flex-direction: column;
  gap: 12px;
  min-height: 100vh;
  padding: 24px 24px 0;
  background: var(--background);
  color: var(--foreground);
  font: 14px / 20px -apple-system, "Segoe UI", "Liberation Sans", system-ui, sans-serif;
  -webkit-font-smoothing: antialiased;
  cursor: default;
  user-select: none;
}
h1 { font-size: 18px; font-weight: 600; line-height: 24px; }
p { color: var(--muted); }
.origin {
  padding: 10px 12px;
  border: 1px solid var(--border);
  border-radius: 8px;
  background: var(--secondary);
  font: 13px / 18px ui-monospace, Menlo, Consolas, "Liberation Mono", monospace;
  word-break: break-all;
  user-select: text;
}
.warning {
  padding: 12px 14px;
  border: 1px solid var(--warning-border);
  border-radius: 8px;
  background: var(--warning-background);
  color: var(--warning-text);
  font-weight: 500;
}
/* In reach however long the text above is. */
footer {
  position: sticky;
  bottom: 0;
  display: flex;
  align-items: center;
  justify-content: flex-end;
  gap: 8px;
  margin-top: auto;
  padding: 8px 0 20px;
  background: var(--background);
}
footer p { margin-right: auto; }
button {
  height: 34px;
  padding: 0 16px;
  border: 1px solid var(--border);
  border-radius: 8px;
  background: var(--secondary);
  color: inherit;
  font: inherit;
  font-weight: 500;
  cursor: pointer;
}
button.primary { border-color: var(--foreground); background: var(--foreground); color: var(--background); }
button:hover:enabled { opacity: 0.88; }
button:disabled, .arming button { opacity: 0.5; cursor: default; }
button:focus-visible { outline: 2px solid var(--muted); outline-offset: 2px; }
`;

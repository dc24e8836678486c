import { escapeHtml } from "../foundation/escape-html.ts";
import { PAGE_LOOK } from "../foundation/page-look.ts";

/** Allows nothing but the page's own style: no script, picture, form or frame. */
const POLICY =
  "default-src 'none'; style-src 'unsafe-inline'; form-action 'none'; frame-ancestors 'none'; base-uri 'none'";

export interface QuestionPage {
  /** Inserted as HTML without escaping, like `bodyClass`. */
  body: string;
  bodyClass?: string;
  style: string;
  title: string;
}

/** A page that is complete in itself. Its buttons do nothing until the main process runs a script in it. */
export function buildQuestionPage({ body, bodyClass = "", style, title }: QuestionPage): string {
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(title)}</title>
<style>${PAGE_LOOK}${QUESTION_STYLE}${style}</style>
</head>
<body class="${bodyClass}">
${body}
</body>
</html>
`;
}

const QUESTION_STYLE = `
html { background: var(--background); }
/* Else the focused element can lie hidden behind the footer. */
html, main { scroll-padding-bottom: 76px; }
button { cursor: pointer; transition: opacity 120ms; }
button:disabled, .arming button { opacity: 0.45; cursor: default; }
.warning {
  padding: 7px 10px;
  border: 1px solid var(--warning-line);
  border-radius: var(--radius);
  background: var(--warning);
}
/* Keeps the buttons in sight, however long the text is. */
footer {
  position: sticky;
  bottom: 0;
  display: flex;
  flex-wrap: wrap;
  align-items: center;
  justify-content: flex-end;
  gap: 8px;
  padding: 10px 16px;
  border-top: 1px solid var(--line);
  background: var(--background);
}
`;

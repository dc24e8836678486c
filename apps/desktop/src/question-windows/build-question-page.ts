import { escapeHtml } from "../foundation/escape-html.ts";

/** Nothing but the page's own style: no script, picture, form or frame. */
const POLICY =
  "default-src 'none'; style-src 'unsafe-inline'; form-action 'none'; frame-ancestors 'none'; base-uri 'none'";

export interface QuestionPage {
  /** HTML, as are the classes. */
  body: string;
  bodyClass?: string;
  /** Without it, the page follows the system's colours. */
  dark?: boolean;
  style: string;
  title: string;
}

/** A page that is complete in itself. Its buttons do nothing until the main process runs a script in it. */
export function buildQuestionPage({ body, bodyClass = "", dark, style, title }: QuestionPage): string {
  const scheme = dark === undefined ? "light dark" : dark ? "dark" : "light";
  return `<!doctype html>
<html lang="en" style="color-scheme: ${scheme}">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(title)}</title>
<style>${style}</style>
</head>
<body class="${bodyClass}">
${body}
</body>
</html>
`;
}

import { escapeHtml } from "../../foundation/escape-html.ts";
import { CALLBACK_PAGE_STYLE } from "../../sign-in/callback-page.ts";

/** What the browser shows at the end. It holds no script and loads nothing, so the strictest policy fits it. */
export function renderLoopbackOauthPage({ title, body }: { title: string; body: string }): string {
  const heading = escapeHtml(title);
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${heading}</title>
<style>${CALLBACK_PAGE_STYLE}
</style>
</head>
<body><main><h1>${heading}</h1><p>${escapeHtml(body)}</p></main></body>
</html>
`;
}

import { escapeHtml } from "../../foundation/escape-html.ts";

const STYLE = `
:root { color-scheme: light dark; font: 16px/1.5 -apple-system, "Segoe UI", "Liberation Sans", system-ui, sans-serif; }
body { min-height: 100vh; margin: 0; display: grid; place-items: center; }
main { max-width: 32rem; padding: 1.5rem; }
h1 { margin: 0 0 .5rem; font-size: 1.5rem; line-height: 1.25; }
p { margin: 0; }`;

/** What the browser shows at the end. It holds no script and loads nothing, so the strictest policy fits it. */
export function renderLoopbackOauthPage({ title, body }: { title: string; body: string }): string {
  const heading = escapeHtml(title);
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${heading}</title>
<style>${STYLE}
</style>
</head>
<body><main><h1>${heading}</h1><p>${escapeHtml(body)}</p></main></body>
</html>
`;
}

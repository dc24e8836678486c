/*
 * Builds the complete HTML page for the end of a sign-in from a heading and a message. Both texts
 * are escaped on their way in, whereas the style and the two logos are constants inserted as they
 * are.
 */
import { escapeHtml } from "../foundation/escape-html.ts";
import { ORVANE_LOGO_DARK_BG_SVG, ORVANE_LOGO_LIGHT_BG_SVG } from "./orvane-logo.ts";

/**
 * The page contains both logos, and these rules hide the one that doesn't fit the colour scheme.
 * The class names must match those that `orvane-logo.ts` gives its drawings, or both would show.
 */
export const CALLBACK_PAGE_STYLE = `
:root { color-scheme: light dark; --background: #fafafa; --text: #171717; }
body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: var(--background); color: var(--text); font-family: -apple-system, "Segoe UI", "Liberation Sans", system-ui, sans-serif; }
main { box-sizing: border-box; max-width: 28rem; padding: 1.5rem; text-align: center; }
svg { height: 28px; }
.logo-dark-bg { display: none; }
h1 { margin: 1.5rem 0 0.5rem; font-size: 24px; font-weight: 600; }
p { margin: 0; font-size: 14px; opacity: 0.62; }
@media (min-width: 640px) { h1 { font-size: 30px; } }
@media (prefers-color-scheme: dark) {
  :root { --background: #0a0a0a; --text: #f5f5f5; }
  .logo-light-bg { display: none; }
  .logo-dark-bg { display: inline; }
}`;

/** The page that the browser shows when a sign-in has come back to one of the client's loopback listeners. */
export function renderOAuthCallbackPage(page: { heading: string; message: string }): string {
  // Escaped once for its two places, the title and the h1.
  const heading = escapeHtml(page.heading);
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="referrer" content="no-referrer">
<title>${heading} · Orvane</title>
<style>${CALLBACK_PAGE_STYLE}
</style>
</head>
<body>
<main>
${ORVANE_LOGO_LIGHT_BG_SVG}
${ORVANE_LOGO_DARK_BG_SVG}
<h1>${heading}</h1>
<p>${escapeHtml(page.message)}</p>
</main>
</body>
</html>
`;
}

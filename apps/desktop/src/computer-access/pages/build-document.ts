import { Markup, markup } from "./markup.ts";
import { PAGE_STYLE } from "./page-style.ts";

/** Nothing but the page's own style: no script, picture, form or frame. */
const POLICY =
  "default-src 'none'; style-src 'unsafe-inline'; form-action 'none'; frame-ancestors 'none'; base-uri 'none'";

/** A page that is complete in itself. Its buttons do nothing before `CLICK_SETUP_SCRIPT` has run. */
export function buildDocument({
  body,
  dark,
  frameless = false,
  mainClass = "",
  title,
}: {
  body: Markup;
  dark: boolean;
  frameless?: boolean;
  mainClass?: string;
  title: string;
}): string {
  return markup`<!doctype html>
<html lang="en" style="color-scheme: ${dark ? "dark" : "light"}">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title}</title>
<style>${new Markup(PAGE_STYLE)}</style>
</head>
<body class="arming${frameless && " frameless"}">
<main class="${mainClass}">${body}</main>
</body>
</html>
`.html;
}

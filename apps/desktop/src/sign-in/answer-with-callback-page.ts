import { renderOAuthCallbackPage } from "./callback-page.ts";

/** What a browser gets when it comes back. The address that it came with holds a code: nobody else gets that. */
export function answerWithCallbackPage(status: number, heading: string, message: string) {
  const headers = {
    "Cache-Control": "no-store",
    Connection: "close",
    "Content-Type": "text/html; charset=utf-8",
    "Referrer-Policy": "no-referrer",
    "X-Content-Type-Options": "nosniff",
  };
  return { status, headers, body: renderOAuthCallbackPage({ heading, message }) };
}

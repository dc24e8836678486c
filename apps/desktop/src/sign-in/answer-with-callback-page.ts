import { renderOAuthCallbackPage } from "./callback-page.ts";

/**
 * The response to a browser that returns from a sign-in. Its headers keep the address, which contains a code, private.
 */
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

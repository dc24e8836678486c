import type { ServerResponse } from "node:http";
import { renderOAuthCallbackPage } from "./callback-page.ts";

export interface CallbackPage {
  heading: string;
  message: string;
}

/** Ends a browser's visit to a sign-in's listener. The address that it came with holds a code: nobody else gets it. */
export function sendCallbackPage(response: ServerResponse, status: number, page: CallbackPage): void {
  response.writeHead(status, {
    "Cache-Control": "no-store",
    Connection: "close",
    "Content-Type": "text/html; charset=utf-8",
    "Referrer-Policy": "no-referrer",
    "X-Content-Type-Options": "nosniff",
  });
  response.end(renderOAuthCallbackPage(page));
}

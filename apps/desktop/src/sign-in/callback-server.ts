/*
 * Turns a browser's visit to the callback path into a page and, if the visit counts, into the
 * sign-in's outcome: the code or an error.
 */
import { renderOAuthCallbackPage } from "./callback-page.ts";
import {
  type CallbackAnswer,
  type CallbackListener,
  type CallbackVisit,
  startCallbackListener,
} from "./start-callback-listener.ts";

/** Starts the server to which the system's browser returns with a sign-in's code. */
export function startCallbackServer(): Promise<CallbackListener<string>> {
  return startCallbackListener({ path: "/auth/callback", answer });
}

function answer({ url }: CallbackVisit): CallbackAnswer<string> {
  // Has no outcome, so the sign-in goes on waiting after a stray request such as one for a
  // favicon.
  if (!url) return { status: 404, body: "Not found." };
  const code = url.searchParams.get("code");
  // `||` also replaces an error that is blank after trimming.
  const detail = url.searchParams.get("error")?.trim() || "missing code";
  const page = code
    ? { heading: "Signed in to Orvane", message: "You can close this tab and return to the desktop app." }
    : {
        heading: "Orvane sign-in didn’t finish",
        message: `Sign-in returned an error (${detail}). Return to the desktop app and try again.`,
      };
  // Page, status and outcome all follow from `code`, so an error beside a code is ignored.
  return {
    status: code ? 200 : 400,
    headers: { "content-type": "text/html; charset=utf-8" },
    body: renderOAuthCallbackPage(page),
    outcome: code || new Error("OAuth failed."),
  };
}

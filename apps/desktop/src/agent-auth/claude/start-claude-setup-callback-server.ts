import { readText } from "@orvane/forgebay-core/read-value";
import { answerWithCallbackPage } from "../../sign-in/answer-with-callback-page.ts";
import {
  type CallbackAnswer,
  type CallbackListener,
  type CallbackVisit,
  startCallbackListener,
} from "../../sign-in/start-callback-listener.ts";
import { CLAUDE_SETUP_CALLBACK_HOST, CLAUDE_SETUP_CALLBACK_PATH } from "./claude-oauth-params.ts";
import type { ClaudeOauthLog } from "./create-claude-oauth-log.ts";
import { DesktopClaudeOauthError, type DesktopClaudeOauthErrorCode } from "./desktop-claude-oauth-error.ts";

/** How long the user may take. Until then, clicking again opens no new tab, even if they have closed the first one. */
const SIGN_IN_TIMEOUT_MS = 10 * 60_000;

/** Starts the server to which Claude sends the browser back, with a code and the state of this sign-in. */
export async function startClaudeSetupCallbackServer(
  expectedState: string,
  log: ClaudeOauthLog,
): Promise<CallbackListener<string>> {
  const listener = await startCallbackListener({
    answer,
    host: CLAUDE_SETUP_CALLBACK_HOST,
    onClosed: () => log("callback_listener", "closed"),
    onError: describeFailure,
    path: CLAUDE_SETUP_CALLBACK_PATH,
    timeLimit: { ms: SIGN_IN_TIMEOUT_MS, createError: () => new DesktopClaudeOauthError("callback_server_closed") },
  }).catch((cause: unknown) => {
    throw describeFailure(cause);
  });
  log("callback_listener", "ready");
  return listener;

  function answer({ url }: CallbackVisit): CallbackAnswer<string> {
    if (!url)
      return answerWithCallbackPage(404, "Page not found", "This address is only used to finish Claude sign-in.");
    const code = readText(url.searchParams.get("code"));
    if (!code) return refuse("callback_missing_code", "Claude sign-in didn’t finish");
    const state = readText(url.searchParams.get("state"));
    if (state !== expectedState) return refuse("callback_state_mismatch", "This sign-in link is out of date");
    log("callback", "accepted");
    const message = "Orvane will finish connecting Claude Code. You can close this tab.";
    return { ...answerWithCallbackPage(200, "Claude sign-in received", message), outcome: code };
  }

  function refuse(errorCode: DesktopClaudeOauthErrorCode, heading: string): CallbackAnswer<string> {
    log("callback", "rejected", { errorCode });
    const message = "Return to Orvane and start Claude sign-in again.";
    return { ...answerWithCallbackPage(400, heading, message), outcome: new DesktopClaudeOauthError(errorCode) };
  }

  function describeFailure(cause: unknown): Error {
    log("callback_server", "error", { errorCode: "callback_server_failed" });
    return new DesktopClaudeOauthError("callback_server_failed", { cause });
  }
}

import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { closeHttpServer } from "@orvane/forgebay-core/close-http-server";
import { isPageVisit } from "@orvane/forgebay-core/is-page-visit";
import { readText } from "@orvane/forgebay-core/read-value";
import { sendCallbackPage } from "../../sign-in/send-callback-page.ts";
import { CLAUDE_SETUP_CALLBACK_HOST, CLAUDE_SETUP_CALLBACK_PATH } from "./claude-oauth-params.ts";
import type { ClaudeOauthLog } from "./create-claude-oauth-log.ts";
import { DesktopClaudeOauthError, type DesktopClaudeOauthErrorCode } from "./desktop-claude-oauth-error.ts";

export interface ClaudeSetupCallbackServer {
  callbackUrl: string;
  /** Settled by the first browser that comes back, once that has its page. */
  authorizationCode: Promise<string>;
  close(): Promise<void>;
}

/** Where the browser comes back to, with a code and the state that the sign-in gave it. */
export async function startClaudeSetupCallbackServer(
  expectedState: string,
  log: ClaudeOauthLog,
): Promise<ClaudeSetupCallbackServer> {
  const code = Promise.withResolvers<string>();
  // It may fail before anyone waits for it.
  code.promise.catch(() => {});
  const server = createServer(answer).listen(0, CLAUDE_SETUP_CALLBACK_HOST);
  await once(server, "listening").catch((cause: unknown) => {
    throw describeServerFailure(cause);
  });
  server.on("error", (cause) => code.reject(describeServerFailure(cause)));
  log("callback_listener", "ready");
  const { port } = server.address() as AddressInfo;
  return {
    callbackUrl: `http://${CLAUDE_SETUP_CALLBACK_HOST}:${port}${CLAUDE_SETUP_CALLBACK_PATH}`,
    authorizationCode: code.promise,
    async close() {
      code.reject(new DesktopClaudeOauthError("callback_server_closed"));
      await closeHttpServer(server);
      log("callback_listener", "closed");
    },
  };

  function answer(request: IncomingMessage, response: ServerResponse): void {
    const url = URL.parse(request.url ?? "", `http://${request.headers.host || CLAUDE_SETUP_CALLBACK_HOST}`);
    if (url?.pathname !== CLAUDE_SETUP_CALLBACK_PATH || !isPageVisit(request)) {
      sendCallbackPage(response, 404, {
        heading: "Page not found",
        message: "This address is only used to finish Claude sign-in.",
      });
      return;
    }
    const receivedCode = readText(url.searchParams.get("code"));
    if (!receivedCode) {
      refuse(response, "callback_missing_code", "Claude sign-in didn’t finish");
    } else if (readText(url.searchParams.get("state")) !== expectedState) {
      refuse(response, "callback_state_mismatch", "This sign-in link is out of date");
    } else {
      log("callback", "accepted");
      response.once("close", () => code.resolve(receivedCode));
      sendCallbackPage(response, 200, {
        heading: "Claude sign-in received",
        message: "Orvane will finish connecting Claude Code. You can close this tab.",
      });
    }
  }

  function refuse(response: ServerResponse, errorCode: DesktopClaudeOauthErrorCode, heading: string): void {
    log("callback", "rejected", { errorCode });
    response.once("close", () => code.reject(new DesktopClaudeOauthError(errorCode)));
    sendCallbackPage(response, 400, { heading, message: "Return to Orvane and start Claude sign-in again." });
  }

  function describeServerFailure(cause: unknown): Error {
    log("callback_server", "error", { errorCode: "callback_server_failed" });
    return new DesktopClaudeOauthError("callback_server_failed", { cause });
  }
}

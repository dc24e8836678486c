import { untilAborted } from "@orvane/forgebay-core/time-limit";
import {
  createDesktopAgentAuthCanceledError,
  isDesktopAgentAuthCanceledError,
  throwIfDesktopAgentAuthCanceled,
} from "../../sign-in/desktop-agent-auth-cancellation.ts";
import { createPkceChallenge, createRandomText } from "../../sign-in/pkce.ts";
import { untilBrowserReturns } from "../../sign-in/start-callback-listener.ts";
import {
  CLAUDE_LOGIN_SCOPES,
  CLAUDE_OAUTH_AUTHORIZE_URL,
  CLAUDE_OAUTH_CLIENT_ID,
  CLAUDE_OAUTH_SOURCE_VERSION,
  CLAUDE_SETUP_TOKEN_SCOPE,
} from "./claude-oauth-params.ts";
import { createClaudeOauthLog } from "./create-claude-oauth-log.ts";
import { DesktopClaudeOauthError } from "./desktop-claude-oauth-error.ts";
import { type ClaudeSetupTokenExchange, exchangeClaudeSetupOauthCode } from "./exchange-claude-setup-oauth-code.ts";
import { startClaudeSetupCallbackServer } from "./start-claude-setup-callback-server.ts";

export interface ClaudeBrowserFlow {
  /** Asks for a full login, which can be refreshed, instead of a one-year token. */
  login: boolean;
  openExternalUrl(url: string): Promise<unknown>;
  signal: AbortSignal;
}

/** Signs a user in to Claude in their browser. Returns the credential without storing it. */
export async function launchDesktopClaudeSetupBrowserFlow({
  login,
  openExternalUrl,
  signal,
}: ClaudeBrowserFlow): Promise<ClaudeSetupTokenExchange> {
  throwIfDesktopAgentAuthCanceled(signal);
  const log = createClaudeOauthLog();
  log("flow", "start", {
    authorizeOrigin: new URL(CLAUDE_OAUTH_AUTHORIZE_URL).origin,
    claudeCliVersion: CLAUDE_OAUTH_SOURCE_VERSION,
  });
  const state = createRandomText(32);
  const codeVerifier = createRandomText(32);
  const callback = await startClaudeSetupCallbackServer(state, log);
  const redirectUrl = callback.redirectUri;
  try {
    throwIfDesktopAgentAuthCanceled(signal);
    log("callback_wait", "armed");
    const codeChallenge = createPkceChallenge(codeVerifier);
    const opening = openBrowser(buildClaudeSetupAuthorizeUrls({ codeChallenge, login, redirectUrl, state }));
    const authorizationCode = await untilAborted(untilBrowserReturns(callback.outcome, opening), signal);
    log("token_exchange", "start");
    const exchange = { authorizationCode, codeVerifier, login, redirectUrl, signal, state };
    const credential = await exchangeClaudeSetupOauthCode(exchange);
    throwIfDesktopAgentAuthCanceled(signal);
    log("token_exchange", "ok");
    log("flow", "ok");
    return credential;
  } catch (error) {
    if (isDesktopAgentAuthCanceledError(error)) {
      log("flow", "canceled");
      throw createDesktopAgentAuthCanceledError();
    }
    const { code, context, stage } =
      error instanceof DesktopClaudeOauthError ? error : { code: "unknown", context: {}, stage: "flow" };
    log(stage, "error", { errorCode: code, ...context });
    throw error;
  } finally {
    await callback.close();
  }

  async function openBrowser(url: string): Promise<void> {
    log("browser_open", "start");
    try {
      await openExternalUrl(url);
    } catch (cause) {
      throw new DesktopClaudeOauthError("browser_open_failed", { cause });
    }
    log("browser_open", "ok");
  }
}

function buildClaudeSetupAuthorizeUrls(page: {
  codeChallenge: string;
  login: boolean;
  redirectUrl: string;
  state: string;
}): string {
  const url = new URL(CLAUDE_OAUTH_AUTHORIZE_URL);
  url.search = new URLSearchParams({
    code: "true",
    client_id: CLAUDE_OAUTH_CLIENT_ID,
    response_type: "code",
    redirect_uri: page.redirectUrl,
    scope: page.login ? CLAUDE_LOGIN_SCOPES.join(" ") : CLAUDE_SETUP_TOKEN_SCOPE,
    code_challenge: page.codeChallenge,
    code_challenge_method: "S256",
    state: page.state,
  }).toString();
  return url.href;
}

import { isRecord, type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";
import { isDesktopAgentAuthCanceledError } from "../../sign-in/desktop-agent-auth-cancellation.ts";
import { parsePrivateJson } from "../../sign-in/parse-private-json.ts";
import {
  CLAUDE_OAUTH_CLIENT_ID,
  CLAUDE_OAUTH_HTTP_USER_AGENT,
  CLAUDE_OAUTH_TOKEN_URL,
  CLAUDE_SETUP_TOKEN_EXPIRES_IN_SECONDS,
} from "./claude-oauth-params.ts";
import { DesktopClaudeOauthError } from "./desktop-claude-oauth-error.ts";
import { sendClaudeSetupJsonRequest } from "./send-claude-setup-json-request.ts";

export interface ClaudeSetupCodeExchange {
  authorizationCode: string;
  codeVerifier: string;
  /** True for a full login, which can be refreshed; false for a one-year token. */
  login: boolean;
  /** Must be the redirect URI from the address that the browser opened. */
  redirectUrl: string;
  signal: AbortSignal;
  state: string;
}

export interface ClaudeSetupTokenExchange {
  accessToken: string;
  accountUuid: string | null;
  emailAddress: string | null;
  organizationUuid: string | null;
  /** The token response of a full login; null for a one-year token. */
  tokenResponse: ClaudeLoginTokenResponse | null;
}

export interface ClaudeLoginTokenResponse {
  access_token: string;
  refresh_token: string;
  expires_in: number;
  refresh_token_expires_in: number;
  scope: string;
}

/** Exchanges the authorization code from the browser for a Claude credential. */
export async function exchangeClaudeSetupOauthCode(
  exchange: ClaudeSetupCodeExchange,
): Promise<ClaudeSetupTokenExchange> {
  const url = new URL(CLAUDE_OAUTH_TOKEN_URL);
  const bodyText = buildBody(exchange);
  const answer = await sendClaudeSetupJsonRequest({
    url,
    bodyText,
    headers: buildExplicitJsonRequestHeaders(url, bodyText),
    signal: exchange.signal,
  }).catch((cause: unknown) => {
    throw isDesktopAgentAuthCanceledError(cause)
      ? cause
      : new DesktopClaudeOauthError("token_exchange_failed", { cause });
  });
  const { body, contentType: responseContentType, statusCode: httpStatus } = answer;
  if (httpStatus !== 200) {
    throw new DesktopClaudeOauthError("token_exchange_failed", { context: { httpStatus, responseContentType } });
  }
  try {
    return readTokenExchange(body, exchange.login);
  } catch (cause) {
    throw new DesktopClaudeOauthError("token_response_invalid", { cause, context: { responseContentType } });
  }
}

function buildBody({ authorizationCode, codeVerifier, login, redirectUrl, state }: ClaudeSetupCodeExchange): string {
  return JSON.stringify({
    grant_type: "authorization_code",
    code: authorizationCode,
    redirect_uri: redirectUrl,
    client_id: CLAUDE_OAUTH_CLIENT_ID,
    code_verifier: codeVerifier,
    state,
    ...(!login && { expires_in: CLAUDE_SETUP_TOKEN_EXPIRES_IN_SECONDS }),
  });
}

/** Exactly the headers that Claude Code sends, in its order. */
function buildExplicitJsonRequestHeaders(url: URL, bodyText: string): string[] {
  return [
    ...["Accept", "application/json, text/plain, */*"],
    ...["Accept-Encoding", "gzip, compress, deflate, br"],
    ...["Content-Type", "application/json"],
    ...["User-Agent", CLAUDE_OAUTH_HTTP_USER_AGENT],
    ...["Host", url.host],
    ...["Content-Length", String(Buffer.byteLength(bodyText))],
  ];
}

function readTokenExchange(body: string, login: boolean): ClaudeSetupTokenExchange {
  const answer = parsePrivateJson(body, "Claude's answer");
  if (!isRecord(answer)) throw new Error("Claude's answer must be an object.");
  const account = readRecord(answer.account);
  const exchange = {
    accessToken: requireText(answer, "access_token"),
    accountUuid: readOptionalText(account.uuid),
    emailAddress: readOptionalText(account.email_address),
    organizationUuid: readOptionalText(readRecord(answer.organization).uuid),
  };
  requirePositiveInteger(answer, "expires_in");
  readOptionalText(answer.scope);
  return { ...exchange, tokenResponse: login ? readLoginTokenResponse(answer) : null };
}

function readLoginTokenResponse(answer: JsonRecord): ClaudeLoginTokenResponse {
  return {
    access_token: requireText(answer, "access_token"),
    refresh_token: requireText(answer, "refresh_token"),
    expires_in: requirePositiveInteger(answer, "expires_in"),
    refresh_token_expires_in: requirePositiveInteger(answer, "refresh_token_expires_in"),
    scope: requireText(answer, "scope"),
  };
}

function requireText(answer: JsonRecord, name: string): string {
  return readOptionalText(answer[name], name) ?? fail(name, "a non-empty string");
}

function readOptionalText(value: unknown, label = "string field"): string | null {
  if (value === undefined || value === null) return null;
  return (typeof value === "string" && value.trim()) || fail(label, "a non-empty string");
}

function requirePositiveInteger(answer: JsonRecord, name: string): number {
  const value = answer[name];
  return Number.isInteger(value) && (value as number) > 0 ? (value as number) : fail(name, "a positive integer");
}

function fail(label: string, form: string): never {
  throw new Error(`Claude setup OAuth ${label} must be ${form}.`);
}

import { auth } from "@modelcontextprotocol/client";
import { createRandomText } from "../../sign-in/pkce.ts";
import { untilBrowserReturns } from "../../sign-in/start-callback-listener.ts";
import { askOnlyByHttps } from "./ask-only-by-https.ts";
import { buildCanonicalGrant, type McpOAuthGrant } from "./build-canonical-grant.ts";
import { createBoundedOAuthFetch, McpOAuthResponseTooLargeError } from "./create-bounded-oauth-fetch.ts";
import { createTransientMcpOAuthProvider } from "./create-transient-mcp-oauth-provider.ts";
import { leaveOutNulls } from "./leave-out-nulls.ts";
import { McpOAuthCompanionError, type McpOAuthErrorCode } from "./mcp-oauth-companion-error.ts";
import { readMcpOAuthChallenge } from "./read-mcp-oauth-challenge.ts";
import { requirePublicHttpsUrl } from "./require-public-https-url.ts";
import { type McpOAuthAgent, resolveMcpOAuthProfile } from "./resolve-mcp-oauth-profile.ts";
import {
  type McpOAuthCallbackListener,
  type McpOAuthManualCallbackInput,
  startMcpOAuthCallbackListener,
} from "./start-mcp-oauth-callback-listener.ts";

const DEFAULT_CALLBACK_TIMEOUT_MS = 5 * 60_000;
const MAX_SERVER_NAME_LENGTH = 128;

export interface McpOAuthAuthorizeOptions {
  agent: McpOAuthAgent;
  log(event: McpOAuthLogEvent): void;
  manualCallbackInput?: McpOAuthManualCallbackInput;
  openAuthorizationUrl(url: string): Promise<unknown>;
  serverName: string;
  serverUrl: string;
  signal: AbortSignal;
  /** How long to wait for the browser to come back. */
  timeoutMs?: number;
  uploadGrant(grant: McpOAuthGrant): Promise<unknown>;
}

export interface McpOAuthLogEvent {
  agent: McpOAuthAgent;
  profileVersion: string;
  serverOrigin: string;
  event:
    | "authorization_canceled"
    | "authorization_failed"
    | "authorization_opened"
    | "callback_listening"
    | "callback_received"
    | "grant_uploaded";
  errorCode: McpOAuthErrorCode | null;
}

/** The parts of a grant that aren't secret. */
export interface McpOAuthReceipt {
  agent: McpOAuthAgent;
  profileVersion: string;
  serverUrl: string;
  issuer: string;
  expiresAt: number | null;
  scope: string | null;
}

/**
 * Signs an agent in to an MCP server, in the user's browser, and uploads the grant that the agent needs on its machine.
 */
export async function authorizeMcpOAuth(options: McpOAuthAuthorizeOptions): Promise<McpOAuthReceipt> {
  const { agent, manualCallbackInput, signal, timeoutMs = DEFAULT_CALLBACK_TIMEOUT_MS } = options;
  const { serverName, serverUrl } = normalizeMcpOAuthTarget(options);
  const profile = resolveMcpOAuthProfile(agent);
  const { profileVersion } = profile;
  const { origin: serverOrigin } = new URL(serverUrl);
  const log = (event: McpOAuthLogEvent["event"], errorCode: McpOAuthErrorCode | null = null) =>
    options.log({ agent, profileVersion, serverOrigin, event, errorCode });
  const state = createRandomText(32);
  const ending = new AbortController();
  let listener: McpOAuthCallbackListener | undefined;
  try {
    listener = await startMcpOAuthCallbackListener({
      callbackPath: profile.buildCallbackPath(serverUrl),
      expectedState: state,
      manualCallbackInput,
      signal,
      timeoutMs,
    });
    log("callback_listening");
    const { callback, redirectUri } = listener;
    const provider = createTransientMcpOAuthProvider({ profile, redirectUri, serverName, serverUrl, state });
    const anyEnd = AbortSignal.any([signal, ending.signal]);
    const fetchFn = askOnlyByHttps(leaveOutNulls(createBoundedOAuthFetch(anyEnd)));
    const prepare = async () =>
      auth(provider, { serverUrl, fetchFn, ...(await readMcpOAuthChallenge(serverUrl, anyEnd)) });

    // Stops waiting for a slow server when `callback` rejects, on a time-out or a cancel.
    await Promise.race([prepare(), callback]);
    const { authorizationUrl } = provider.kept;
    if (!authorizationUrl) throw protocolError("The OAuth SDK did not start an authorization redirect.");
    signal.throwIfAborted();
    const opening = options.openAuthorizationUrl(authorizationUrl).then(() => log("authorization_opened"));
    const { authorizationCode, issuer: iss } = await untilBrowserReturns(callback, opening);
    log("callback_received");
    const result = await auth(provider, { serverUrl, authorizationCode, ...(iss !== undefined && { iss }), fetchFn });
    if (result !== "AUTHORIZED") throw protocolError("The OAuth SDK did not complete authorization.");
    signal.throwIfAborted();

    const signIn = { agent, profileVersion, redirectUri, serverName, serverUrl };
    const grant = buildCanonicalGrant(signIn, provider.kept);
    await options.uploadGrant(grant).catch(() => {
      throw new McpOAuthCompanionError("upload_failed");
    });
    log("grant_uploaded");
    const { expiresAt, issuer, scope } = grant;
    return { agent, profileVersion, serverUrl, issuer, expiresAt, scope };
  } catch (error) {
    const failure = signal.aborted ? new McpOAuthCompanionError("canceled") : toSafeMcpOAuthError(error);
    log(failure.code === "canceled" ? "authorization_canceled" : "authorization_failed", failure.code);
    throw failure;
  } finally {
    ending.abort();
    await listener?.close();
  }
}

function normalizeMcpOAuthTarget(target: { serverName: string; serverUrl: string }) {
  const serverUrl = requirePublicHttpsUrl(target.serverUrl, "The MCP server URL");
  const serverName = target.serverName.trim();
  if (serverName.length < 1 || serverName.length > MAX_SERVER_NAME_LENGTH) {
    const message = `The MCP server name must be between 1 and ${MAX_SERVER_NAME_LENGTH} characters.`;
    throw new McpOAuthCompanionError("invalid_input", message);
  }
  return { serverName, serverUrl };
}

/** Drops the messages of the library and of servers, which may contain secrets. */
function toSafeMcpOAuthError(error: unknown): McpOAuthCompanionError {
  if (error instanceof McpOAuthCompanionError) return error;
  return new McpOAuthCompanionError(
    error instanceof McpOAuthResponseTooLargeError ? "response_too_large" : "sdk_protocol_error",
  );
}

function protocolError(message: string): McpOAuthCompanionError {
  return new McpOAuthCompanionError("sdk_protocol_error", message);
}

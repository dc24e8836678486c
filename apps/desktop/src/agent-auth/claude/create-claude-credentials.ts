import { randomUUID } from "node:crypto";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { readText } from "@orvane/forgebay-core/read-value";
import { createSignInSlot, type SignInRun } from "../create-sign-in-slot.ts";
import type { ClaudeLoginTokenResponse } from "./exchange-claude-setup-oauth-code.ts";
import { launchDesktopClaudeSetupBrowserFlow } from "./launch-desktop-claude-setup-browser-flow.ts";

const LOG_TAG = "[desktop-claude-auth]";

/** Whose token it is. */
export interface ClaudeExchangeIdentity {
  accountEmail: string | null;
  accountUuid: string | null;
  organizationUuid: string | null;
}

export interface ClaudeCapturedCredentials {
  authMode: "oauth";
  token: string;
  exchangeIdentity: ClaudeExchangeIdentity;
  /** Of a login with the full account. */
  tokenResponse?: ClaudeLoginTokenResponse;
}

/** The service's answer, by its clock. */
export interface ClaudeStoredCredentials {
  expiresAt: number | null;
  updatedAt: number;
}

type StoreToken = (token: string, identity?: ClaudeExchangeIdentity) => Promise<ClaudeStoredCredentials>;
type StoreKey = (key: string) => Promise<ClaudeStoredCredentials>;

export interface GlobalClaudeCredentialsRequest {
  account: string | null;
  /** Hands the credential back, for the page to store. */
  capture?: "login" | "token";
  openExternalUrl(url: string): Promise<unknown>;
  storeClaudeCodeOauthToken: StoreToken;
}

type Credentials = ClaudeCapturedCredentials | ClaudeStoredCredentials;

/** Claude's credentials. The service keeps them all; this computer keeps none. */
export function createClaudeCredentials() {
  const slot = createSignInSlot<Credentials>();

  return {
    /** Signs in by the browser, or joins a sign-in of the same account that runs already. */
    refreshGlobalClaudeCredentials: (request: GlobalClaudeCredentialsRequest) =>
      slot.signIn({
        account: request.account,
        stores: !request.capture,
        run: (run) => withLog({ source: "oauth" }, () => refreshClaudeCredentials(request, run)),
        store: (captured) => storeCapturedToken(request, captured as ClaudeCapturedCredentials),
      }),
    cancelGlobalClaudeCredentialsRefresh: slot.cancel,
    async storeGlobalClaudeCredentialsFromToken(claudeCodeOauthToken: string | null, store: StoreToken) {
      const token = readText(claudeCodeOauthToken);
      if (!token) throw new Error("Claude Code OAuth token is required.");
      return withLog({ method: "manual_token" }, () => store(token));
    },
    async storeGlobalClaudeCredentialsFromApiKey(anthropicApiKey: string | null, store: StoreKey) {
      const key = readText(anthropicApiKey);
      if (!key) throw new Error("Anthropic API key is required.");
      return withLog({ method: "api_key" }, () => store(key));
    },
  };
}

async function refreshClaudeCredentials(
  { capture, openExternalUrl, storeClaudeCodeOauthToken }: GlobalClaudeCredentialsRequest,
  { onStoring, signal }: SignInRun,
): Promise<Credentials> {
  const login = capture === "login";
  const exchange = await launchDesktopClaudeSetupBrowserFlow({ login, openExternalUrl, signal });
  const { accessToken, accountUuid, emailAddress, organizationUuid, tokenResponse } = exchange;
  const exchangeIdentity = { accountEmail: emailAddress, accountUuid, organizationUuid };
  if (capture) {
    return { authMode: "oauth", token: accessToken, exchangeIdentity, ...(tokenResponse && { tokenResponse }) };
  }
  onStoring();
  return storeClaudeCodeOauthToken(accessToken, exchangeIdentity);
}

async function storeCapturedToken(
  { storeClaudeCodeOauthToken }: GlobalClaudeCredentialsRequest,
  { exchangeIdentity, token, tokenResponse }: ClaudeCapturedCredentials,
): Promise<ClaudeStoredCredentials> {
  // Only who renews a login may hold it, and that is whom the page gives it to.
  if (tokenResponse) throw new Error("Another Claude sign-in was in progress. Connect again to retry.");
  return storeClaudeCodeOauthToken(token, exchangeIdentity);
}

async function withLog(fields: object, connect: () => Promise<Credentials>): Promise<Credentials> {
  const line = { ...fields, requestId: randomUUID() };
  console.info(LOG_TAG, { ...line, status: "start" });
  try {
    const result = await connect();
    if ("token" in result) {
      console.info(LOG_TAG, { ...line, status: "captured" });
    } else {
      const { expiresAt, updatedAt } = result;
      console.info(LOG_TAG, { ...line, status: "ok", expiresAt, updatedAt });
    }
    return result;
  } catch (error) {
    console.warn(LOG_TAG, { ...line, status: "error", error: errorMessage(error) });
    throw error;
  }
}

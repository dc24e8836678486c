import { randomUUID } from "node:crypto";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { readText } from "@orvane/forgebay-core/read-value";
import { createSignInSlot, type SignInRun } from "../create-sign-in-slot.ts";
import type { ClaudeLoginTokenResponse } from "./exchange-claude-setup-oauth-code.ts";
import { launchDesktopClaudeSetupBrowserFlow } from "./launch-desktop-claude-setup-browser-flow.ts";

const LOG_TAG = "[desktop-claude-auth]";

/** The account and the organization that a token belongs to. */
export interface ClaudeExchangeIdentity {
  accountEmail: string | null;
  accountUuid: string | null;
  organizationUuid: string | null;
}

export interface ClaudeCapturedCredentials {
  authMode: "oauth";
  token: string;
  exchangeIdentity: ClaudeExchangeIdentity;
  /** The token response of a full login; missing for a one-year token. */
  tokenResponse?: ClaudeLoginTokenResponse;
}

/** When stored credentials expire and were last updated, by the service's clock. */
export interface ClaudeStoredCredentials {
  expiresAt: number | null;
  updatedAt: number;
}

type StoreToken = (token: string, identity?: ClaudeExchangeIdentity) => Promise<ClaudeStoredCredentials>;
type StoreKey = (key: string) => Promise<ClaudeStoredCredentials>;

export interface GlobalClaudeCredentialsRequest {
  account: string | null;
  /** The id of the document in the page that asks for the sign-in. */
  askedBy: number;
  /** Returns a full login or a one-year token to the page, instead of storing the credential. */
  capture?: "login" | "token";
  openExternalUrl(url: string): Promise<unknown>;
  storeClaudeCodeOauthToken: StoreToken;
}

type Credentials = ClaudeCapturedCredentials | ClaudeStoredCredentials;

/** Claude's credentials. The service keeps them all; this computer keeps none. */
export function createClaudeCredentials() {
  const slot = createSignInSlot<Credentials>();

  return {
    /** Signs in through the browser, or joins the same sign-in if it is already running. */
    refreshGlobalClaudeCredentials: (request: GlobalClaudeCredentialsRequest) =>
      slot.signIn({
        purpose: JSON.stringify([request.account, request.askedBy, request.capture === "login"]),
        stores: !request.capture,
        run: (run) => withLog({ source: "oauth" }, () => refreshClaudeCredentials(request, run)),
        store(captured) {
          const { exchangeIdentity, token } = captured as ClaudeCapturedCredentials;
          return request.storeClaudeCodeOauthToken(token, exchangeIdentity);
        },
      }),
    cancelGlobalClaudeCredentialsRefresh: slot.cancel,
    async storeGlobalClaudeCredentialsFromToken(claudeCodeOauthToken: string | null, store: StoreToken) {
      const token = readText(claudeCodeOauthToken);
      if (!token) throw new Error("Claude Code OAuth token is required.");
      await endBrowserSignIn();
      return withLog({ method: "manual_token" }, () => store(token));
    },
    async storeGlobalClaudeCredentialsFromApiKey(anthropicApiKey: string | null, store: StoreKey) {
      const key = readText(anthropicApiKey);
      if (!key) throw new Error("Anthropic API key is required.");
      await endBrowserSignIn();
      return withLog({ method: "api_key" }, () => store(key));
    },
  };

  /** Keeps a browser sign-in that finishes later from replacing the token or key that the user has entered. */
  async function endBrowserSignIn(): Promise<void> {
    await slot.cancel().catch(() => {});
  }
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

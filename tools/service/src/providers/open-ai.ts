/*
 * Plays the sign-in, ChatGPT and API hosts for the Codex CLI. A browser sign-in and a device
 * sign-in both end at `/oauth/token`: the first brings a code from the consent page, the second a
 * code that `letDeviceIn` has made. Both kinds of code come from the same `authorizations`. Model
 * requests on the other two hosts go to the relay.
 */
import { randomBytes } from "node:crypto";
import { text } from "node:stream/consumers";
import { OPENAI } from "@orvane/forgebay-core/provider-addresses";
import { readRecord } from "@orvane/forgebay-core/read-value";
import type { CodexRelay } from "../codex/codex-relay.ts";
import type { Account } from "../model/model.ts";
import type { Store } from "../model/store.ts";
import { createAuthorizationCodes, createCodeChallenge } from "./authorization-codes.ts";
import { notFound, type Providers, sendJson, type Visit } from "./create-providers.ts";
import { createDeviceLogins } from "./device-logins.ts";

/**
 * The status and body in the order in which `sendJson` takes them after the response, so that an
 * answer can be spread into the call.
 */
type Answer = [status: number, body: object];

const CLIENT_ID = "app_EMoamEEZ73f0CkXaXp7hrann";
const REDIRECT_URI = /^http:\/\/(127\.0\.0\.1|localhost):(1455|1457)\/auth\/callback$/;
const SCOPE = "openid profile email offline_access api.connectors.read api.connectors.invoke";
/**
 * Ten days, which is 864,000 seconds.
 */
const TOKEN_LIFETIME_S = 10 * 24 * 3600;

/** Signs people in to ChatGPT, in a browser or with a code for the Codex CLI. Their CLI gets the practice model. */
export function createOpenAi({ relay, store }: { relay: Pick<CodexRelay, "converse">; store: Store }): Providers {
  const accounts = () => store.model.accounts;
  const authorizations = createAuthorizationCodes(accounts, {
    provider: "ChatGPT",
    params: {
      client_id: (value) => value === CLIENT_ID,
      redirect_uri: (value) => REDIRECT_URI.test(value),
      scope: (value) => value === SCOPE,
    },
  });
  const devices = createDeviceLogins(accounts);
  /** The accounts that are signed in, by refresh token. */
  const sessions = new Map<string, Account>();

  const pages: Record<string, (visit: Visit) => void> = {
    "/oauth/authorize": authorizations.showPage,
    "/codex/device": devices.showPage,
  };
  // Answers to POST requests, by path. Each gets the raw body, because the token endpoint reads
  // form fields and the device endpoint reads JSON.
  const calls: Record<string, (body: string) => Answer> = {
    "/oauth/token": (body) => giveTokens(Object.fromEntries(new URLSearchParams(body))),
    "/api/accounts/deviceauth/usercode": () => {
      const { deviceId, userCode } = devices.start();
      return [200, { device_auth_id: deviceId, user_code: userCode, interval: "1" }];
    },
    "/api/accounts/deviceauth/token": (body) => letDeviceIn(readRecord(JSON.parse(body)).device_auth_id),
  };

  return {
    [new URL(OPENAI.issuer).host]: answerSignIn,
    [new URL(OPENAI.chatGpt).host]: answerChatGpt,
    [new URL(OPENAI.api).host]: async ({ request, response, url }) => {
      if (url.pathname === "/v1/responses") await relay.converse(request, response);
      else notFound(response);
    },
  };

  async function answerSignIn(visit: Visit): Promise<void> {
    const { request, response, url } = visit;
    // Any other method, or a POST to a path without a call, falls through to the pages. A GET of
    // `/oauth/token` is therefore "not found".
    const call = request.method === "POST" && calls[url.pathname];
    if (call) sendJson(response, ...call(await text(request)));
    else (pages[url.pathname] ?? (() => notFound(response)))(visit);
  }

  // Serves both a first sign-in and a renewal. They differ just in where the account comes from: a
  // renewal looks up its refresh token in `sessions`, anything else must redeem a code. Either way
  // the new refresh token is stored for the next renewal.
  function giveTokens(fields: Record<string, string>): Answer {
    const isRenewal = fields.grant_type === "refresh_token";
    const account = isRenewal ? sessions.get(fields.refresh_token!) : authorizations.redeem(fields)?.account;
    if (!account) return [400, { error: { code: "invalid_grant", message: "Sign in again." } }];
    const refreshToken = `rt_${randomBytes(16).toString("hex")}`;
    sessions.set(refreshToken, account);
    const [idToken, accessToken] = [createToken(account), createToken(account)];
    return [200, { id_token: idToken, access_token: accessToken, refresh_token: refreshToken }];
  }

  // Answers the CLI's polling. Undefined and null must stay apart here: the first means that the
  // person hasn't decided, the second that they have refused.
  function letDeviceIn(deviceId: unknown): Answer {
    const account = devices.readAccount(deviceId);
    // The CLI treats this as "not yet".
    if (account === undefined) return [403, {}];
    if (account === null) return [400, { error: "access_denied" }];
    // The CLI has sent no challenge in this flow, so the service makes the verifier and the
    // challenge itself and returns both with the code. The CLI needs the verifier to redeem it.
    const verifier = randomBytes(32).toString("base64url");
    const challenge = createCodeChallenge(verifier);
    const redirectUri = `${OPENAI.issuer}/deviceauth/callback`;
    // Grants the code directly, without the consent page: the person has already chosen on the
    // device page, and `REDIRECT_URI` wouldn't match this address.
    const code = authorizations.grant({ account, challenge, clientId: CLIENT_ID, redirectUri, scope: "" });
    return [200, { authorization_code: code, code_challenge: challenge, code_verifier: verifier }];
  }

  async function answerChatGpt({ request, response, url }: Visit): Promise<void> {
    if (url.pathname === "/backend-api/codex/responses") {
      await relay.converse(request, response);
    } else if (url.pathname === "/backend-api/wham/accounts/check") {
      // Repeats the id that the CLI has sent, so the workspace in the answer is the one it asked
      // about.
      const id = request.headers["chatgpt-account-id"];
      // Tells the CLI where the account's model is.
      const workspace = { id, workspace_backend_origin: OPENAI.chatGpt, account_routing_override: "us" };
      sendJson(response, 200, { accounts: [workspace] });
    } else {
      notFound(response);
    }
  }
}

/** Creates a token without a valid signature, which nobody here checks. */
function createToken({ id, email, name }: Account): string {
  // `exp` counts seconds while `Date.now()` counts milliseconds: at 1,000,500 ms it becomes 1,000
  // + 864,000 = 865,000. The random `jti` makes two tokens differ even if they are made for the
  // same account within one second.
  const claims = {
    email,
    name,
    exp: Math.floor(Date.now() / 1000) + TOKEN_LIFETIME_S,
    jti: randomBytes(8).toString("hex"),
    [`${OPENAI.api}/auth`]: { chatgpt_account_id: `chatgpt-${id}`, chatgpt_plan_type: "plus" },
  };
  const parts = [{ alg: "none", typ: "JWT" }, claims, "practice"];
  return parts.map((part) => Buffer.from(JSON.stringify(part)).toString("base64url")).join(".");
}

import { randomBytes } from "node:crypto";
import { json } from "node:stream/consumers";
import { gzipSync } from "node:zlib";
import { ANTHROPIC } from "@orvane/forgebay-core/provider-addresses";
import { readRecord } from "@orvane/forgebay-core/read-value";
import type { Store } from "../model/store.ts";
import { createAuthorizationCodes } from "./authorization-codes.ts";
import { notFound, type Providers, type Visit } from "./create-providers.ts";

const SETUP_SCOPE = "user:inference";
const LOGIN_SCOPE =
  "org:create_api_key user:profile user:inference user:sessions:claude_code user:mcp_servers user:file_upload user:plugins";
const LOGIN_LIFETIME_S = 8 * 3600;
const REFRESH_LIFETIME_S = 30 * 24 * 3600;

/** Signs people in to Claude: with a one-year token, or with a full login that can be refreshed. */
export function createAnthropic({ store }: { store: Store }): Providers {
  const authorizations = createAuthorizationCodes(() => store.model.accounts, {
    provider: "Claude",
    params: {
      client_id: (value) => value === "9d1c250a-e61b-44d9-88ed-5944d1962f5e",
      redirect_uri: (value) => /^http:\/\/localhost:\d+\/callback$/.test(value),
      scope: (value) => [SETUP_SCOPE, LOGIN_SCOPE].includes(value),
    },
  });

  return {
    [new URL(ANTHROPIC.webApplication).host]: (visit) =>
      visit.url.pathname === "/cai/oauth/authorize" ? authorizations.showPage(visit) : notFound(visit.response),
    [new URL(ANTHROPIC.platform).host]: (visit) =>
      visit.url.pathname === "/v1/oauth/token" ? answerTokenRequest(visit) : notFound(visit.response),
  };

  async function answerTokenRequest({ request, response }: Visit): Promise<void> {
    const fields = readRecord(await json(request));
    const grant = authorizations.redeem(fields);
    // The request has to set a lifetime for a one-year token, and none for a full login.
    const isLogin = grant?.scope === LOGIN_SCOPE;
    const isSound = grant && typeof fields.state === "string" && (fields.expires_in === undefined) === isLogin;
    const body = isSound
      ? describeTokens(grant.scope, grant.account.email, fields.expires_in)
      : { error: "invalid_grant" };
    response.writeHead(isSound ? 200 : 400, { "content-type": "application/json", "content-encoding": "gzip" });
    response.end(gzipSync(JSON.stringify(body)));
  }
}

function describeTokens(scope: string, email: string, lifetime: unknown): object {
  const createToken = (kind: string) => `sk-ant-${kind}-${randomBytes(24).toString("base64url")}`;
  return {
    token_type: "Bearer",
    access_token: createToken("oat01"),
    expires_in: lifetime ?? LOGIN_LIFETIME_S,
    ...(lifetime === undefined && {
      refresh_token: createToken("ort01"),
      refresh_token_expires_in: REFRESH_LIFETIME_S,
    }),
    scope,
    account: { uuid: "6a1f3c52-0d1b-4c9e-9a77-1f0c0b8e2d11", email_address: email },
    organization: { uuid: "0c4b8f0a-7f5e-4f0e-8d43-55a0a3a1b7c9", name: "Practice" },
  };
}

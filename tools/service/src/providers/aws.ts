import { randomBytes } from "node:crypto";
import { json } from "node:stream/consumers";
import { resolveAwsIdentityCenterOrigin } from "@orvane/forgebay-core/provider-addresses";
import { readRecord } from "@orvane/forgebay-core/read-value";
import type { Store } from "../model/store.ts";
import { AWS_REGIONS } from "../page/connections/aws-regions.ts";
import { createAuthorizationCodes } from "./authorization-codes.ts";
import { notFound, type Providers, sendJson, type Visit } from "./create-providers.ts";

/** The id with which the backend is registered at AWS. */
export const AWS_CLIENT_ID = "practice-aws-client";

/** Signs people in to AWS IAM Identity Center, which has a host of its own for each region. */
export function createAws({ store }: { store: Store }): Providers {
  return Object.fromEntries(
    AWS_REGIONS.map((region) => [new URL(resolveAwsIdentityCenterOrigin(region)).host, serve()]),
  );

  function serve(): Providers[string] {
    const authorizations = createAuthorizationCodes(() => store.model.accounts, {
      provider: "AWS",
      params: {
        client_id: (value) => value === AWS_CLIENT_ID,
        redirect_uri: (value) => /^http:\/\/127\.0\.0\.1:\d+\/oauth\/callback$/.test(value),
        scopes: (value) => value === "sso:account:access",
      },
    });
    return async (visit) => {
      const { pathname } = visit.url;
      if (pathname === "/authorize") authorizations.showPage(visit);
      else if (pathname === "/token") await answerTokenRequest(visit, authorizations.redeem);
      else notFound(visit.response);
    };
  }
}

async function answerTokenRequest(
  { request, response }: Visit,
  redeem: ReturnType<typeof createAuthorizationCodes>["redeem"],
): Promise<void> {
  const { clientId, code, codeVerifier, grantType, redirectUri } = readRecord(await json(request));
  const grant = redeem({ client_id: clientId, code, code_verifier: codeVerifier, redirect_uri: redirectUri });
  if (!grant || grantType !== "authorization_code") {
    sendJson(response, 400, { error: "invalid_grant" });
    return;
  }
  const createToken = () => randomBytes(32).toString("base64url");
  sendJson(response, 200, {
    accessToken: createToken(),
    refreshToken: createToken(),
    tokenType: "Bearer",
    expiresIn: 3_600,
  });
}

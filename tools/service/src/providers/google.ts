/*
 * Plays Google's part in an authorization code sign-in, with one handler for each host name. The
 * consent page and the token endpoint share `authorizations`, so that a code from the page can be
 * redeemed for tokens. The callback host then looks up the connection attempt in the store by
 * `state` and sends the browser on to that attempt's return URI.
 */
import { randomBytes } from "node:crypto";
import { text } from "node:stream/consumers";
import { GOOGLE } from "@orvane/forgebay-core/provider-addresses";
import type { Store } from "../model/store.ts";
import { createAuthorizationCodes } from "./authorization-codes.ts";
import { findProvider, notFound, type Providers, sendJson, type Visit } from "./create-providers.ts";

export const GOOGLE_CLIENT_ID = "practice.apps.googleusercontent.com";
export const GOOGLE_TOKEN_URL = "https://oauth2.googleapis.com/token";
/** The service's own redirect URI, the only one that Google accepts. */
export const GOOGLE_CALLBACK_URL = "https://connect.orvane.example/google-cloud/oauth/callback";

/** Signs people in to Google Cloud, and brings them back to the computer where they began. */
export function createGoogle({ store }: { store: Store }): Providers {
  const authorizations = createAuthorizationCodes(() => store.model.accounts, {
    provider: "Google",
    params: {
      client_id: (value) => value === GOOGLE_CLIENT_ID,
      redirect_uri: (value) => value === GOOGLE_CALLBACK_URL,
      // Compares the whole string, so the same scopes in another order don't match.
      scope: (value) => value === `openid email ${GOOGLE.api}/auth/cloud-platform`,
      access_type: (value) => value === "offline",
      prompt: (value) => value === "consent",
    },
    extras: { authuser: "0", prompt: "consent" },
  });

  return {
    [new URL(GOOGLE.accounts).host]: (visit) =>
      visit.url.pathname === "/o/oauth2/v2/auth" ? authorizations.showPage(visit) : notFound(visit.response),
    [new URL(GOOGLE_TOKEN_URL).host]: (visit) =>
      visit.url.pathname === "/token" ? answerTokenRequest(visit) : notFound(visit.response),
    [new URL(GOOGLE_CALLBACK_URL).host]: returnToClient,
  };

  async function answerTokenRequest({ request, response }: Visit): Promise<void> {
    const fields = Object.fromEntries(new URLSearchParams(await text(request)));
    const grant = authorizations.redeem(fields);
    if (!grant || fields.grant_type !== "authorization_code") {
      sendJson(response, 400, { error: "invalid_grant" });
      return;
    }
    // Has the three dotted parts of a JWT, but an empty header and a plain word as its last part.
    // A reader gets the email by decoding the middle part, and can't verify a signature.
    const idToken = ["{}", JSON.stringify({ email: grant.account.email }), "practice"].map((part) =>
      Buffer.from(part).toString("base64url"),
    );
    sendJson(response, 200, {
      access_token: `ya29.${randomBytes(32).toString("base64url")}`,
      refresh_token: `1//${randomBytes(32).toString("base64url")}`,
      id_token: idToken.join("."),
      token_type: "Bearer",
      expires_in: 3_600,
      scope: grant.scope,
    });
  }

  function returnToClient({ base, response, url }: Visit): void {
    const query = url.searchParams;
    const attempt = store.model.connectionAttempts.find(({ state }) => state === query.get("state"));
    // An attempt that has no return URI is answered like an unknown `state`.
    if (url.pathname !== new URL(GOOGLE_CALLBACK_URL).pathname || !attempt?.returnUri) {
      notFound(response);
      return;
    }
    const target = new URL(attempt.returnUri);
    // Passes on these three and drops the rest. `set` keeps the return URI's other parameters:
    // `/done?x=1` with a callback query of `code=a&state=b&authuser=0` becomes
    // `/done?x=1&code=a&state=b`.
    for (const name of ["code", "error", "state"]) if (query.has(name)) target.searchParams.set(name, query.get(name)!);
    response.writeHead(302, { location: findProvider(base, target) }).end();
  }
}

/*
 * Runs the library's own code exchange through the wrapped fetch, with an answer in which the
 * optional fields are null.
 */
import { exchangeAuthorization } from "@modelcontextprotocol/client";
import { expect, test } from "vitest";
import { leaveOutNulls } from "./leave-out-nulls.ts";

test("accepts a token whose expiry, refresh token and scope are null", async () => {
  const answer = { access_token: "a", token_type: "Bearer", expires_in: null, refresh_token: null, scope: null };
  const exchange = exchangeAuthorization("https://tickets.example", {
    clientInformation: { client_id: "c" },
    authorizationCode: "code",
    codeVerifier: "verifier",
    redirectUri: "http://127.0.0.1:1/callback",
    fetchFn: leaveOutNulls(async () => Response.json(answer)),
  });
  // Of the five fields, the two with values come through unchanged, and the library accepts what
  // is left.
  expect(await exchange).toEqual({ access_token: "a", token_type: "Bearer" });
});

import { expect, test, vi } from "vitest";
import { buildCanonicalGrant } from "./build-canonical-grant.ts";
import type { TransientMcpOAuthProvider } from "./create-transient-mcp-oauth-provider.ts";

type Kept = TransientMcpOAuthProvider["kept"];

const SIGN_IN = {
  agent: "codex" as const,
  profileVersion: "codex-1",
  redirectUri: "http://127.0.0.1:1/callback",
  serverName: "Tickets",
  serverUrl: "https://tickets.example/mcp",
};
const KEPT: Kept = {
  client: { client_id: "client" },
  discovery: { authorizationServerUrl: "https://login.example" },
  tokens: { access_token: "access", token_type: "Bearer" },
};
const withResource = (resource: string): Kept => ({
  ...KEPT,
  discovery: { ...KEPT.discovery!, resourceMetadata: { resource } },
});
const withTokens = (tokens: object): Kept => ({ ...KEPT, tokens: { ...KEPT.tokens!, ...tokens } });

test("a grant has all fields, with null for missing values", () => {
  expect(buildCanonicalGrant(SIGN_IN, KEPT)).toEqual({
    ...SIGN_IN,
    protocolVersion: 1,
    resourceUrl: SIGN_IN.serverUrl,
    issuer: "https://login.example",
    clientId: "client",
    clientSecret: null,
    accessToken: "access",
    refreshToken: null,
    tokenType: "Bearer",
    expiresAt: null,
    scope: null,
    authorizationEndpoint: null,
    tokenEndpoint: null,
    registrationEndpoint: null,
    resourceMetadataUrl: null,
  });

  const server = {
    issuer: "https://login.example/",
    authorization_endpoint: "https://login.example/authorize",
    token_endpoint: "https://login.example/token",
    registration_endpoint: "https://login.example/register",
    response_types_supported: ["code"],
  };
  const resourceMetadataUrl = "https://tickets.example/.well-known/oauth-protected-resource";
  const full: Kept = {
    client: { client_id: "client", client_secret: "client secret" },
    discovery: { ...KEPT.discovery!, authorizationServerMetadata: server, resourceMetadataUrl },
    tokens: { ...KEPT.tokens!, expires_in: 60, refresh_token: "refresh", scope: "read write" },
  };
  vi.spyOn(Date, "now").mockReturnValueOnce(1_000);
  expect(buildCanonicalGrant(SIGN_IN, full)).toMatchObject({
    issuer: "https://login.example/",
    clientSecret: "client secret",
    refreshToken: "refresh",
    expiresAt: 61_000,
    scope: "read write",
    authorizationEndpoint: "https://login.example/authorize",
    tokenEndpoint: "https://login.example/token",
    registrationEndpoint: "https://login.example/register",
    resourceMetadataUrl,
  });

  const before = Date.now();
  expect(buildCanonicalGrant(SIGN_IN, withTokens({ expires_in: -5 })).expiresAt).toBeGreaterThanOrEqual(before);
  expect(buildCanonicalGrant(SIGN_IN, withResource("https://TICKETS.example")).resourceUrl).toBe(
    "https://tickets.example/",
  );
});

test.each<[string, Kept, string]>([
  ["without a token", { ...KEPT, tokens: undefined }, "incomplete_grant"],
  ["of another issuer", withTokens({ issuer: "https://other.example" }), "issuer_mismatch"],
  [
    "of an issuer without HTTPS",
    { ...KEPT, discovery: { authorizationServerUrl: "http://login.example" } },
    "invalid_input",
  ],
  ["for another server", withResource("https://other.example/mcp"), "resource_mismatch"],
  ["for a part of the server", withResource("https://tickets.example/mcp/admin"), "resource_mismatch"],
])("a grant %s is refused", (_case, kept, code) => {
  expect(() => buildCanonicalGrant(SIGN_IN, kept)).toThrow(expect.objectContaining({ code }));
});

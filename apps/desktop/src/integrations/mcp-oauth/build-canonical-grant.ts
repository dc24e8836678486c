import { checkResourceAllowed, resourceUrlFromServerUrl } from "@modelcontextprotocol/client";
import type { TransientMcpOAuthProvider } from "./create-transient-mcp-oauth-provider.ts";
import { McpOAuthCompanionError } from "./mcp-oauth-companion-error.ts";
import { requirePublicHttpsUrl } from "./require-public-https-url.ts";
import type { McpOAuthAgent } from "./resolve-mcp-oauth-profile.ts";

const MCP_OAUTH_COMPANION_CONTRACT_VERSION = 1;

export interface McpOAuthSignIn {
  agent: McpOAuthAgent;
  profileVersion: string;
  redirectUri: string;
  serverName: string;
  serverUrl: string;
}

/** Everything that an agent on a machine needs to continue as the client that signed in here. */
export interface McpOAuthGrant extends McpOAuthSignIn {
  protocolVersion: number;
  resourceUrl: string;
  issuer: string;
  clientId: string;
  clientSecret: string | null;
  accessToken: string;
  refreshToken: string | null;
  tokenType: string;
  expiresAt: number | null;
  scope: string | null;
  authorizationEndpoint: string | null;
  tokenEndpoint: string | null;
  registrationEndpoint: string | null;
  resourceMetadataUrl: string | null;
}

export function buildCanonicalGrant(
  { agent, profileVersion, redirectUri, serverName, serverUrl }: McpOAuthSignIn,
  { client, discovery, tokens }: TransientMcpOAuthProvider["kept"],
): McpOAuthGrant {
  if (!client?.client_id || !tokens?.access_token || !discovery) throw new McpOAuthCompanionError("incomplete_grant");
  const {
    authorizationServerMetadata: server,
    authorizationServerUrl,
    resourceMetadata,
    resourceMetadataUrl,
  } = discovery;
  const issuer = tokens.issuer ?? client.issuer ?? server?.issuer ?? authorizationServerUrl;
  const issuers = [tokens.issuer, client.issuer, server?.issuer, authorizationServerUrl];
  if (!issuers.every((other) => other === undefined || sameUrl(other, issuer)))
    throw new McpOAuthCompanionError("issuer_mismatch");
  requirePublicHttpsUrl(issuer, "The OAuth issuer");
  const resourceUrl = requirePublicHttpsUrl(resourceMetadata?.resource ?? serverUrl, "The OAuth resource");
  if (!isMcpOAuthResourceAllowed({ resourceUrl, serverUrl })) throw new McpOAuthCompanionError("resource_mismatch");
  return {
    protocolVersion: MCP_OAUTH_COMPANION_CONTRACT_VERSION,
    agent,
    profileVersion,
    serverName,
    serverUrl,
    resourceUrl,
    issuer,
    redirectUri,
    clientId: client.client_id,
    clientSecret: client.client_secret ?? null,
    accessToken: tokens.access_token,
    refreshToken: tokens.refresh_token ?? null,
    tokenType: tokens.token_type,
    expiresAt: tokens.expires_in === undefined ? null : Date.now() + Math.max(0, tokens.expires_in) * 1_000,
    scope: tokens.scope ?? null,
    authorizationEndpoint: server?.authorization_endpoint ?? null,
    tokenEndpoint: server?.token_endpoint ?? null,
    registrationEndpoint: server?.registration_endpoint ?? null,
    resourceMetadataUrl: resourceMetadataUrl ?? null,
  };
}

/** Whether a grant for the resource gives access to the server. */
function isMcpOAuthResourceAllowed({ resourceUrl, serverUrl }: { resourceUrl: string; serverUrl: string }): boolean {
  return checkResourceAllowed({
    configuredResource: resourceUrl,
    requestedResource: resourceUrlFromServerUrl(serverUrl),
  });
}

function sameUrl(left: string, right: string): boolean {
  return new URL(left).href === new URL(right).href;
}

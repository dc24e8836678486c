import { extractWWWAuthenticateParams, LATEST_PROTOCOL_VERSION } from "@modelcontextprotocol/client";
import { fetchWithSystemTrust } from "@orvane/forgebay-core/system-trust";

const TIMEOUT_MS = 10_000;

export interface McpOAuthChallenge {
  /** Where the server describes its sign-in. */
  resourceMetadataUrl?: URL;
  scope?: string;
}

/**
 * Finds out how a server wants agents to sign in, by a request without a token. Empty if the server doesn't say: then
 * the library tries the standard addresses.
 */
export async function readMcpOAuthChallenge(serverUrl: string, signal: AbortSignal): Promise<McpOAuthChallenge> {
  const greeting = {
    jsonrpc: "2.0",
    id: 1,
    method: "initialize",
    params: {
      protocolVersion: LATEST_PROTOCOL_VERSION,
      capabilities: {},
      clientInfo: { name: "orvane", version: "1.0.0" },
    },
  };
  const request: RequestInit = {
    method: "POST",
    headers: { accept: "application/json, text/event-stream", "content-type": "application/json" },
    body: JSON.stringify(greeting),
    redirect: "manual",
    signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]),
  };
  const response = await askOnceMoreElsewhere(serverUrl, request).catch(() => null);
  if (!response) return {};
  response.body?.cancel().catch(() => {});
  const { resourceMetadataUrl, scope } = extractWWWAuthenticateParams(response);
  // Ignores an address without HTTPS: a server behind a proxy may name an internal one, out of reach from here.
  return { scope, ...(resourceMetadataUrl?.protocol === "https:" && { resourceMetadataUrl }) };
}

/**
 * Follows one redirect, since many servers redirect from "/mcp" to "/mcp/", and only to HTTPS: another address could be
 * a program on this computer or in its network.
 */
async function askOnceMoreElsewhere(url: string, request: RequestInit): Promise<Response> {
  const response = await fetchWithSystemTrust(url, request);
  const next = URL.parse(response.headers.get("location") ?? "", url);
  if (response.status < 300 || response.status > 399 || next?.protocol !== "https:") return response;
  response.body?.cancel().catch(() => {});
  return fetchWithSystemTrust(next, request);
}

import { isSameSecret } from "@orvane/forgebay-core/is-same-secret";

export const MAX_CALLBACK_TARGET_CHARS = 8_192;

/** What an authorization server passes to the client through the browser. */
export interface McpOAuthCallback {
  authorizationCode: string;
  /** The server that claims to have issued the code. */
  issuer?: string;
}

export function readMcpOAuthCallback(
  query: URLSearchParams,
  expectedState: string,
): McpOAuthCallback | "code_missing" | "provider_denied" | "state_mismatch" {
  if (!isSameSecret(query.get("state") ?? "", expectedState)) return "state_mismatch";
  if (query.get("error")) return "provider_denied";
  const authorizationCode = query.get("code");
  const issuer = query.get("iss");
  return authorizationCode ? { authorizationCode, ...(issuer !== null && { issuer }) } : "code_missing";
}

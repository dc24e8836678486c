import { McpOAuthCompanionError } from "./mcp-oauth-companion-error.ts";
import { MAX_CALLBACK_TARGET_CHARS, type McpOAuthCallback, readMcpOAuthCallback } from "./read-mcp-oauth-callback.ts";

/**
 * Checks a callback address that the user has pasted because their browser couldn't reach this computer. Returns a text
 * that says what is wrong if they can try again with another address.
 */
export function evaluateManualMcpOAuthCallbackUrl({
  expectedState,
  input,
  redirectUri,
}: {
  expectedState: string;
  input: string;
  redirectUri: string;
}): McpOAuthCallback | McpOAuthCompanionError | string {
  const text = input.trim();
  if (text.length > MAX_CALLBACK_TARGET_CHARS) return "That address is too long.";
  const url = URL.parse(text);
  if (!url) return `Paste the full address from your browser's address bar. It starts with ${redirectUri}.`;
  if (url.origin + url.pathname !== redirectUri)
    return `That address isn't from this sign-in. Paste the address that starts with ${redirectUri}.`;
  const callback = readMcpOAuthCallback(url.searchParams, expectedState);
  if (callback === "state_mismatch")
    return "That address is from a different sign-in attempt. Paste the address from the link above.";
  if (callback === "provider_denied") return new McpOAuthCompanionError(callback);
  if (callback === "code_missing")
    return "That address is missing its sign-in code. Copy the whole address and paste it again.";
  return callback;
}

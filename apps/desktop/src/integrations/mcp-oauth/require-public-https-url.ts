/*
 * Lets an address through only if it is an HTTPS URL without a user name, password or fragment;
 * otherwise throws `invalid_input` with the caller's label in the message.
 */
import { McpOAuthCompanionError } from "./mcp-oauth-companion-error.ts";

/** Returns the address in its normalised form. */
export function requirePublicHttpsUrl(value: string, label: string): string {
  const url = URL.parse(value);
  if (!url) throw new McpOAuthCompanionError("invalid_input", `${label} must be a valid HTTPS URL.`);
  if (url.protocol !== "https:" || url.username || url.password || url.hash) {
    const message = `${label} must be a public HTTPS URL without credentials or a fragment.`;
    throw new McpOAuthCompanionError("invalid_input", message);
  }
  return url.href;
}

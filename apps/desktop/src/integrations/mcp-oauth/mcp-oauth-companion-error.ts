/*
 * Ties the failures of an MCP sign-in to fixed codes, each with a default sentence for the user.
 * The message table is the single source: its keys form the code type, so a new entry also adds a
 * code.
 */
import { CodedError } from "@orvane/forgebay-core/coded-error";

const MESSAGES = {
  callback_timeout: "Timed out waiting for the OAuth callback.",
  callback_unavailable: "Orvane could not open a local OAuth callback.",
  canceled: "MCP authorization was canceled.",
  client_registration_unsupported:
    "This MCP's provider requires a registered app for sign-in, so Orvane can't sign in to it. If the provider gives you an access token, add it to this MCP as a header instead.",
  incomplete_grant: "The OAuth provider returned an incomplete grant.",
  invalid_input: "The MCP server is not valid.",
  issuer_mismatch: "The OAuth issuer changed during authorization.",
  provider_denied: "The OAuth provider did not authorize this connection.",
  resource_mismatch: "The OAuth grant was issued for a different MCP resource.",
  response_too_large: "The OAuth server response was too large.",
  sdk_protocol_error: "The MCP OAuth protocol did not complete.",
  state_mismatch: "The OAuth callback state did not match.",
  upload_failed: "Orvane could not save the completed MCP authorization.",
};

export type McpOAuthErrorCode = keyof typeof MESSAGES;

/**
 * The only error with which a sign-in to an MCP server fails. It has no cause: server responses may contain secrets.
 */
export class McpOAuthCompanionError extends CodedError<McpOAuthErrorCode> {
  override readonly name = "McpOAuthCompanionError";

  /**
   * The default is looked up by the code just passed: "canceled" alone gives "MCP authorization
   * was canceled." A caller can pass a more exact text, as with "sdk_protocol_error", and the code
   * stays the same for programs that check it.
   */
  constructor(code: McpOAuthErrorCode, message = MESSAGES[code]) {
    super(message, code);
  }
}

/*
 * Turns the two untyped inputs of a sign-in, the caller's request and the service's answer, into
 * checked records. Both readers share one rule for identifiers and throw a plain error at the
 * first value that doesn't fit.
 */
import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import type { McpOAuthAgent } from "./resolve-mcp-oauth-profile.ts";

const MAX_IDENTIFIER_LENGTH = 256;

export interface McpAuthorizationRequest {
  agent: McpOAuthAgent;
  connectionId: string;
  /** Identifies the connection and the agent together. */
  key: string;
}

export function readMcpAuthorizationRequest(value: unknown): McpAuthorizationRequest {
  const request = readRecord(value);
  const { agent } = request;
  if (agent !== "codex" && agent !== "claude") throw new Error("MCP authorization agent must be Codex or Claude.");
  const connectionId = readIdentifier(request.connectionId, "MCP connection id");
  // "tickets" and "codex" give "tickets:codex". Neither agent name contains a colon, so two
  // different pairs can't share a key, even if a connection id has colons.
  return { agent, connectionId, key: `${connectionId}:${agent}` };
}

export interface McpAuthorizationStart {
  bindingId: string;
  attemptNonce: string;
  serverName: string;
  serverUrl: string;
}

/** Reads the service's description of a new attempt. Throws if this client can't carry it out. */
export function readMcpAuthorizationStart(answer: unknown, agent: McpOAuthAgent): McpAuthorizationStart {
  const { attemptExpiresAt, profileVersion, ...texts } = readRecord(answer);
  const start = {
    bindingId: readIdentifier(texts.bindingId, "MCP binding id"),
    attemptNonce: readIdentifier(texts.attemptNonce, "MCP authorization attempt"),
    serverName: readIdentifier(texts.serverName, "MCP server name"),
    serverUrl: readIdentifier(texts.serverUrl, "MCP server URL"),
  };
  // The time is in milliseconds, like `Date.now()`. Text, fractions and NaN are refused with the
  // same message, and an attempt that expires at this very moment counts as expired.
  if (!Number.isSafeInteger(attemptExpiresAt) || (attemptExpiresAt as number) <= Date.now())
    throw new Error("The MCP authorization attempt has expired.");
  // Compares only the agent's part: "codex-1" fits Codex whatever follows the hyphen, but not
  // Claude.
  if (typeof profileVersion !== "string" || !profileVersion.startsWith(`${agent}-`))
    throw new Error("The MCP authorization profile is invalid.");
  return start;
}

function readIdentifier(value: unknown, label: string): string {
  const identifier = readText(value);
  // Blank text is refused, and 256 characters is the longest that passes.
  if (!identifier || identifier.length > MAX_IDENTIFIER_LENGTH) throw new Error(`${label} is invalid.`);
  return identifier;
}

import { createHash } from "node:crypto";
import { ANTHROPIC, OPENAI } from "@orvane/forgebay-core/provider-addresses";

export type McpOAuthAgent = "claude" | "codex";

/**
 * How an agent presents itself to MCP servers. A grant made for an agent must look as if the agent had signed in
 * itself.
 */
export interface McpOAuthProfile {
  profileVersion: string;
  buildCallbackPath(serverUrl: string): string;
  /** The address of the agent's OAuth metadata, which its maker publishes. Some servers take it as the client's id. */
  resolveClientMetadataUrl(serverUrl: string, tokenEndpointAuthMethods?: readonly string[]): string | undefined;
  /** The client's name, for servers that register their clients. */
  buildClientName(serverName: string): string;
}

const PROFILES: Record<McpOAuthAgent, McpOAuthProfile> = {
  codex: {
    profileVersion: "codex-0.144.0",
    buildCallbackPath: (serverUrl) => `/callback/${buildCodexCallbackId(serverUrl)}`,
    // The document describes a client without a secret, so the server has to accept such clients.
    resolveClientMetadataUrl: (serverUrl, tokenEndpointAuthMethods = []) =>
      tokenEndpointAuthMethods.includes("none")
        ? `${OPENAI.chatGpt}/oauth/codex/${buildCodexCallbackId(serverUrl)}/client.json`
        : undefined,
    buildClientName: () => "Codex",
  },
  claude: {
    profileVersion: "claude-2.1.220",
    buildCallbackPath: () => "/callback",
    resolveClientMetadataUrl: () => `${ANTHROPIC.chat}/oauth/claude-code-client-metadata`,
    buildClientName: (serverName) => `Claude Code (${serverName})`,
  },
};

export function resolveMcpOAuthProfile(agent: McpOAuthAgent): McpOAuthProfile {
  return PROFILES[agent];
}

/** Always the same for one server. */
function buildCodexCallbackId(serverUrl: string): string {
  const url = new URL(serverUrl);
  url.hash = "";
  return createHash("sha256").update(url.href).digest().subarray(0, 9).toString("base64url");
}

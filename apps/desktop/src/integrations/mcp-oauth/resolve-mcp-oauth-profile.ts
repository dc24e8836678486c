import { createHash } from "node:crypto";
import { ANTHROPIC, OPENAI } from "@orvane/forgebay-core/provider-addresses";

export type McpOAuthAgent = "claude" | "codex";

/** How an agent presents itself to MCP servers. A grant made for it must look as if it had signed in itself. */
export interface McpOAuthProfile {
  profileVersion: string;
  buildCallbackPath(serverUrl: string): string;
  /** Where the agent's maker describes it to servers that take such an address for its id. */
  resolveClientMetadataUrl(serverUrl: string, tokenEndpointAuthMethods?: readonly string[]): string | undefined;
  /** For servers that register their clients. */
  buildClientName(serverName: string): string;
}

const PROFILES: Record<McpOAuthAgent, McpOAuthProfile> = {
  codex: {
    profileVersion: "codex-0.144.0",
    buildCallbackPath: (serverUrl) => `/callback/${buildCodexCallbackId(serverUrl)}`,
    // The description names a client without a secret.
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

import { copyFilledParams, DESKTOP_WORKBENCH_PATH } from "./handoff-start-url.ts";

const WEBSITE_MCPS_PATH = "/app/mcps";
const MCP_HANDOFF_PARAMS = ["mcpConnectionId", "mcpAgent", "mcpName", "mcpScope", "mcpUrl"];

/**
 * The workbench path of a link to the web application's MCP servers, or to the sign-in at one. Such a sign-in returns
 * to this computer, so the link must not open in the browser. Null for every other link.
 */
export function resolveDesktopMcpHandoffPath(rawUrl: string, { appOrigin }: { appOrigin: string }): string | null {
  const link = URL.parse(rawUrl);
  if (!link || link.origin !== appOrigin || link.username || link.password) return null;
  const isSignIn = link.pathname === "/" && link.searchParams.get("integration") === "mcp";
  if (!isSignIn && link.pathname !== WEBSITE_MCPS_PATH) return null;
  const query = new URLSearchParams();
  copyFilledParams(link.searchParams, query, MCP_HANDOFF_PARAMS);
  if (!query.has("mcpConnectionId")) query.set("integration", "mcp");
  return `${DESKTOP_WORKBENCH_PATH}?${query}`;
}

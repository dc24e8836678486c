import type { McpOAuthReceipt } from "../../integrations/mcp-oauth/authorize-mcp-oauth.ts";
import { answering, missing } from "./operation.ts";

export const mcpOauth = {
  authorize: missing<(request: unknown) => Promise<McpOAuthReceipt>>("Desktop MCP authorization unavailable."),
  cancel: answering<(request: unknown) => Promise<boolean>>(false),
};

/*
 * Stands in for MCP authorization, which throws until a component is supplied, while a
 * cancellation answers false.
 */
import type { McpOauthReceipt } from "../contract/integrations.ts";
import { answering, missing } from "./operation.ts";

export const mcpOauth = {
  authorize: missing<(request: unknown) => Promise<McpOauthReceipt>>("Desktop MCP authorization unavailable."),
  cancel: answering<(request: unknown) => Promise<boolean>>(false),
};

/*
 * Declares the typed request channels by which a page runs two loopback OAuth sign-ins, AWS
 * Identity Center and Google Cloud, and an MCP OAuth authorization. A loopback flow has prepare,
 * authorize and cancel calls; its cancel names the flow by `flowId`. Apart from the MCP cancel,
 * which answers with a plain boolean, each call answers with a `FlowOutcome`, so callers test `ok`
 * before they read `value` or `errorCode`.
 */
import type {
  LoopbackOauthAuthorizeRequest,
  LoopbackOauthCompletion,
  LoopbackOauthPrepareResult,
} from "../../integrations/loopback-oauth/create-desktop-loopback-oauth.ts";
import type { LoopbackOauthErrorCode } from "../../integrations/loopback-oauth/loopback-oauth-error.ts";
import type { McpOAuthReceipt } from "../../integrations/mcp-oauth/authorize-mcp-oauth.ts";
import type { McpOAuthErrorCode } from "../../integrations/mcp-oauth/mcp-oauth-companion-error.ts";
import { request } from "./channel.ts";
import type { Agent } from "./onboarding.ts";

/** The web application finds these methods in `desktopShell`. */
export const awsIdentityCenterChannels = {
  prepareAwsIdentityCenterPkce: request<
    (request: { region: string }) => LoopbackOauthOutcome<LoopbackOauthPrepareResult>
  >("desktop-aws-identity-center:prepare", 1),
  authorizeAwsIdentityCenterPkce: request<
    (request: LoopbackOauthAuthorizeRequest) => LoopbackOauthOutcome<LoopbackOauthCompletion>
  >("desktop-aws-identity-center:authorize", 1),
  cancelAwsIdentityCenterPkce: request<(request: { flowId: string }) => LoopbackOauthOutcome<boolean>>(
    "desktop-aws-identity-center:cancel",
    1,
  ),
};

/**
 * Same three calls as for AWS, except that prepare takes no region.
 */
export const googleCloudChannels = {
  prepareGoogleCloudPkce:
    request<() => LoopbackOauthOutcome<LoopbackOauthPrepareResult>>("desktop-google-cloud:prepare"),
  authorizeGoogleCloudPkce: request<
    (request: LoopbackOauthAuthorizeRequest) => LoopbackOauthOutcome<LoopbackOauthCompletion>
  >("desktop-google-cloud:authorize", 1),
  cancelGoogleCloudPkce: request<(request: { flowId: string }) => LoopbackOauthOutcome<boolean>>(
    "desktop-google-cloud:cancel",
    1,
  ),
};

/**
 * "unknown" comes in addition to the codes of `McpOAuthErrorCode`, so a page's texts for failures
 * have to cover it too.
 */
export const mcpChannels = {
  authorizeMcpOauth: request<(request: McpOauthRequest) => FlowOutcome<McpOAuthReceipt, McpOAuthErrorCode | "unknown">>(
    "desktop-mcp:authorize",
    1,
  ),
  cancelMcpOauth: request<(request: McpOauthRequest) => boolean>("desktop-mcp:cancel", 1),
};

/** A flow's expected failures are values with a code; the page has a text for each. */
export type FlowOutcome<Value, Code> = { ok: true; value: Value } | { ok: false; errorCode: Code };
type LoopbackOauthOutcome<Value> = FlowOutcome<Value, LoopbackOauthErrorCode>;

/**
 * Serves both authorize and cancel. There is no flow id, so the agent and the connection are all
 * that a cancel can name.
 */
export interface McpOauthRequest {
  agent: Agent;
  connectionId: string;
}

/*
 * Declares the request lines through which a page connects AWS Identity Center, Google Cloud and
 * MCP servers, with the shapes and error codes they carry. The two loopback sign-ins share three
 * steps: prepare answers a `flowId` and a `redirectUri`, authorize takes a `flowId` with the
 * authorization URL, and cancel names the flow by the same kind of id. MCP has no prepare step,
 * and both its lines take the same request. Expected failures arrive as values, so callers branch
 * on `ok`.
 */
import { request } from "./channel.ts";
import type { Agent } from "./onboarding.ts";

/** The web application finds these lines in `desktopShell`. */
export const awsIdentityCenterChannels = {
  prepareAwsIdentityCenterPkce: request<(request: { region: string }) => LoopbackOauthOutcome<LoopbackOauthListener>>(
    "desktop-aws-identity-center:prepare",
    1,
  ),
  authorizeAwsIdentityCenterPkce: request<
    (request: LoopbackOauthAuthorizeRequest) => LoopbackOauthOutcome<LoopbackOauthCompletion>
  >("desktop-aws-identity-center:authorize", 1),
  cancelAwsIdentityCenterPkce: request<(request: { flowId: string }) => LoopbackOauthOutcome<boolean>>(
    "desktop-aws-identity-center:cancel",
    1,
  ),
};

export const googleCloudChannels = {
  prepareGoogleCloudPkce: request<() => LoopbackOauthOutcome<LoopbackOauthListener>>("desktop-google-cloud:prepare"),
  authorizeGoogleCloudPkce: request<
    (request: LoopbackOauthAuthorizeRequest) => LoopbackOauthOutcome<LoopbackOauthCompletion>
  >("desktop-google-cloud:authorize", 1),
  cancelGoogleCloudPkce: request<(request: { flowId: string }) => LoopbackOauthOutcome<boolean>>(
    "desktop-google-cloud:cancel",
    1,
  ),
};

export const mcpChannels = {
  authorizeMcpOauth: request<(request: McpOauthRequest) => FlowOutcome<McpOauthReceipt, McpOauthErrorCode | "unknown">>(
    "desktop-mcp:authorize",
    1,
  ),
  cancelMcpOauth: request<(request: McpOauthRequest) => boolean>("desktop-mcp:cancel", 1),
};

/** A flow's expected failures are values with a code; the page has the words for each. */
export type FlowOutcome<Value, Code> = { ok: true; value: Value } | { ok: false; errorCode: Code };
type LoopbackOauthOutcome<Value> = FlowOutcome<Value, LoopbackOauthErrorCode>;

/**
 * `as const` keeps the entries as literals, and the union below is derived from them, so a code
 * added or removed here changes the type too.
 */
export const LOOPBACK_OAUTH_ERROR_CODES = [
  "authorization_url_rejected",
  "browser_open_failed",
  "callback_invalid",
  "callback_timeout",
  "canceled",
  "flow_unavailable",
  "listener_unavailable",
  "superseded",
] as const;
export type LoopbackOauthErrorCode = (typeof LOOPBACK_OAUTH_ERROR_CODES)[number];

/**
 * `authorizeMcpOauth` may also answer "unknown", which this list leaves out.
 */
export const MCP_OAUTH_ERROR_CODES = [
  "callback_timeout",
  "callback_unavailable",
  "canceled",
  "client_registration_unsupported",
  "incomplete_grant",
  "invalid_input",
  "issuer_mismatch",
  "provider_denied",
  "resource_mismatch",
  "response_too_large",
  "sdk_protocol_error",
  "state_mismatch",
  "upload_failed",
] as const;
export type McpOauthErrorCode = (typeof MCP_OAUTH_ERROR_CODES)[number];

export interface LoopbackOauthListener {
  flowId: string;
  redirectUri: string;
}

export interface LoopbackOauthAuthorizeRequest {
  attemptId: string;
  /** The page that the service built for this attempt. */
  authorizationUrl: string;
  flowId: string;
}

/**
 * "expired" and "failed" arrive inside an outcome whose `ok` is true, so a caller must check
 * `state` as well. `failureCode` can be read only after that check.
 */
export type LoopbackOauthCompletion = { state: "connected" } | { state: "expired" | "failed"; failureCode: string };

export interface McpOauthRequest {
  agent: Agent;
  connectionId: string;
}

export interface McpOauthReceipt {
  agent: Agent;
  profileVersion: number;
  serverUrl: string;
  issuer: string;
  expiresAt: number | null;
  scope: string | null;
}

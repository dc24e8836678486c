/*
 * Connects the AWS, Google Cloud and MCP channels to the components that run their authorization
 * flows. AWS and Google Cloud requests are first checked by a helper made for that provider, then
 * run inside outcomeOf, which decides whether a failure becomes a value or is thrown. MCP
 * authorization takes its own path: each failure becomes a value with a code, and is reported
 * unless it was cancelled.
 */
import {
  LoopbackOauthError,
  type LoopbackOauthErrorCode,
} from "../../integrations/loopback-oauth/loopback-oauth-error.ts";
import {
  McpOAuthCompanionError,
  type McpOAuthErrorCode,
} from "../../integrations/mcp-oauth/mcp-oauth-companion-error.ts";
import type { BridgeContext } from "../bridge-context.ts";
import type { Components } from "../components/components.ts";
import { fieldOf } from "../contract/event-readers.ts";
import {
  awsIdentityCenterChannels,
  type FlowOutcome,
  googleCloudChannels,
  mcpChannels,
} from "../contract/integrations.ts";
import { AGENTS } from "../contract/onboarding.ts";
import { createLoopbackOauthRequests } from "./integration-requests.ts";

export function serveIntegrations({ components, serve }: BridgeContext): void {
  const { awsIdentityCenter, crashReporting, googleCloud, mcpOauth } = components;
  const aws = createLoopbackOauthRequests("AWS");
  const google = createLoopbackOauthRequests("Google Cloud");

  serve(awsIdentityCenterChannels, {
    // The request is checked inside the function given to outcomeOf, so an error from the check
    // passes through the same catch as one from the flow.
    prepareAwsIdentityCenterPkce: (request) => outcomeOf(async () => awsIdentityCenter.prepare(aws.prepare(request))),
    authorizeAwsIdentityCenterPkce: (request) =>
      outcomeOf(async () => awsIdentityCenter.authorize(aws.authorize(request))),
    cancelAwsIdentityCenterPkce: (request) => outcomeOf(async () => awsIdentityCenter.cancel(aws.cancel(request))),
  });

  serve(googleCloudChannels, {
    prepareGoogleCloudPkce: () => outcomeOf(async () => googleCloud.prepare({})),
    authorizeGoogleCloudPkce: (request) => outcomeOf(async () => googleCloud.authorize(google.authorize(request))),
    cancelGoogleCloudPkce: (request) => outcomeOf(async () => googleCloud.cancel(google.cancel(request))),
  });

  serve(mcpChannels, {
    authorizeMcpOauth: async (request) => {
      try {
        // The await has to stay inside the try; a returned promise would reject past the catch,
        // unreported.
        return { ok: true, value: await mcpOauth.authorize(request) };
      } catch (error) {
        const errorCode = error instanceof McpOAuthCompanionError ? error.code : "unknown";
        captureDesktopMcpAuthorizationFailure(crashReporting, errorCode, request);
        return { ok: false, errorCode };
      }
    },
    // Has no catch of its own, so a failed cancellation fails the request instead of returning a
    // code.
    cancelMcpOauth: (request) => mcpOauth.cancel(request),
  });
}

/** The flow's own failures are values; anything else fails the request. */
async function outcomeOf<Value>(run: () => Promise<Value>): Promise<FlowOutcome<Value, LoopbackOauthErrorCode>> {
  try {
    return { ok: true, value: await run() };
  } catch (error) {
    // Errors of other classes, such as a lost network, carry no code that the page could be given.
    if (!(error instanceof LoopbackOauthError)) throw error;
    return { ok: false, errorCode: error.code };
  }
}

/** Reports the agent and the kind of failure, and nothing else of the request. */
function captureDesktopMcpAuthorizationFailure(
  { captureException }: Components["crashReporting"],
  errorCode: McpOAuthErrorCode | "unknown",
  request: unknown,
): void {
  if (errorCode === "canceled") return;
  // Looked up in the known agents instead of copied, so arbitrary text from a page ends up as
  // "unknown".
  const agent = AGENTS.find((name) => name === fieldOf(request, "agent")) ?? "unknown";
  console.warn("[desktop-mcp-oauth]", "authorization failed", { agent, errorCode, status: "error" });
  // A new error with a fixed message and no cause, since the caught one may quote the request. The
  // code serves as its name.
  const report = new Error("Desktop MCP authorization failed.");
  report.name = errorCode;
  captureException(report, {
    tags: {
      desktop_mcp_agent: agent,
      desktop_mcp_oauth_error_code: errorCode,
      desktop_sentry_source: "desktop_mcp_oauth",
    },
    contexts: { desktop_mcp_oauth: { agent, errorCode } },
  });
}

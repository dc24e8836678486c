/*
 * Answers the sign-in calls for outside accounts. For MCP servers, a start call stores a binding
 * with a fresh nonce on the server's record, and the later calls must present that binding id and
 * nonce to reach it. The AWS and Google Cloud entries share two handlers that need a signed-in
 * viewer and leave the model unchanged.
 */
import { randomUUID } from "node:crypto";
import {
  action,
  BackendError,
  type BackendFunctions,
  type CallContext,
  type FunctionArguments,
  mutation,
  requireViewer,
  textArgument,
} from "../backend-function.ts";

const ATTEMPT_MS = 10 * 60_000;

/** Outside accounts that agents use: MCP servers, AWS and Google Cloud. */
export const integrationFunctions: BackendFunctions = {
  "mcpAgentBindings:startAuthorizationForViewer": mutation((context, args) => {
    const viewer = requireViewer(context);
    const connectionId = textArgument(args, "connectionId");
    const server = context.model.mcpServers.find((each) => each.connectionId === connectionId);
    // An unknown server and one that belongs to somebody else give the same error.
    if (!server || server.ownerId !== viewer.id) throw new BackendError("This MCP server is not connected.");
    const bindingId = `${connectionId}:${textArgument(args, "agent")}`;
    const attemptNonce = randomUUID();
    // Starting replaces the whole binding, so an earlier grant is dropped and the nonce of an
    // earlier attempt stops matching.
    server.bindings[bindingId] = { attemptNonce, grant: null };
    return {
      bindingId,
      attemptNonce,
      attemptExpiresAt: context.now + ATTEMPT_MS,
      serverName: server.name,
      serverUrl: server.url,
      profileVersion: `${args.agent}-1`,
    };
  }),

  "mcpAgentBindings:completeAuthorizationForViewer": mutation((context, args) => {
    findBinding(context, args).grant = args.grant;
    return { ok: true };
  }),

  "mcpAgentBindings:cancelAuthorizationForViewer": mutation((context, args) => {
    findBinding(context, args).attemptNonce = "";
    return { ok: true };
  }),

  "awsIdentityCenterPkceNode:authorizePkceBrowserLaunchForViewer": action(authorizeLaunch),
  "awsIdentityCenterPkceNode:completePkceAuthorizationForViewer": action(completeLoopback),
  "googleCloudActions:authorizeBrowserLaunchForViewer": action(authorizeLaunch),
  "googleCloudActions:completeAuthorizationForViewer": action(completeLoopback),
};

/**
 * Searches only the viewer's servers and needs both the binding id and its current nonce to match.
 */
function findBinding(context: CallContext, args: FunctionArguments): { attemptNonce: string; grant: unknown } {
  const viewer = requireViewer(context);
  for (const server of context.model.mcpServers) {
    const binding = server.ownerId === viewer.id ? server.bindings[textArgument(args, "bindingId")] : undefined;
    if (binding && binding.attemptNonce === args.attemptNonce) return binding;
  }
  throw new BackendError("This authorization attempt is no longer valid.");
}

/**
 * Returns the attempt id and the URL just as the caller sent them.
 */
function authorizeLaunch(context: CallContext, args: FunctionArguments): unknown {
  requireViewer(context);
  return { attemptId: textArgument(args, "attemptId"), authorizationUrl: textArgument(args, "authorizationUrl") };
}

function completeLoopback(context: CallContext, args: FunctionArguments): unknown {
  requireViewer(context);
  // Any kind but "code" counts as a failure. A reason of "access_denied" becomes the failure code,
  // and a missing result or reason gives "provider_error".
  const { kind, reason } = (args.result ?? {}) as { kind?: string; reason?: string };
  return kind === "code" ? { state: "connected" } : { state: "failed", failureCode: reason ?? "provider_error" };
}

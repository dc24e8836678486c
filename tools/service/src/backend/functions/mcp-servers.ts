/*
 * Manages each agent's sign-in to the viewer's MCP servers. Starting puts a fresh nonce on the
 * binding of one server and agent. Completing or cancelling must present that nonce and clears it,
 * so an attempt can end only once. The grant is stored on the binding, and describeMcpServers
 * counts an agent as signed in while one is there.
 */
import { randomUUID } from "node:crypto";
import { isFilledText, isRecord } from "@orvane/forgebay-core/read-value";
import { type ExpectedRecord, isCount, isOneOf, orNull, type ValueOf } from "../../find-mismatch.ts";
import type { McpBinding, McpServer } from "../../model/model.ts";
import {
  BackendError,
  type BackendFunctions,
  type CallContext,
  mutation,
  requireArguments,
  requireViewer,
} from "../backend-function.ts";

const ATTEMPT_MS = 10 * 60_000;
const ATTEMPT = { bindingId: isFilledText, attemptNonce: isFilledText };

/** The MCP servers that people's agents may use, each agent with a sign-in of its own. */
export const mcpServerFunctions: BackendFunctions = {
  "mcpAgentBindings:startAuthorizationForViewer": mutation(
    { connectionId: isFilledText, agent: isOneOf("codex", "claude") },
    (context, { agent, connectionId }) => {
      const server = listServers(context).find((each) => each.connectionId === connectionId);
      if (!server) throw new BackendError("This MCP server is not connected.");
      const bindingId = `${connectionId}:${agent}`;
      // The order of the spread matters: the null grant is only a default for a new binding, an
      // existing binding overrides it, and the new nonce comes last to replace the old one.
      const attemptNonce = randomUUID();
      // The agent keeps its earlier grant until the new sign-in is complete.
      server.bindings[bindingId] = { agent, grant: null, ...server.bindings[bindingId], attemptNonce };
      return {
        bindingId,
        attemptNonce,
        attemptExpiresAt: context.now + ATTEMPT_MS,
        serverName: server.name,
        serverUrl: server.url,
        profileVersion: `${agent}-1`,
      };
    },
  ),

  "mcpAgentBindings:completeAuthorizationForViewer": mutation({ ...ATTEMPT, grant: isRecord }, (context, args) => {
    const { binding, server } = findBinding(context, args);
    // Needs the binding and the server, so it can't be part of the declared arguments. If it
    // fails, the nonce is still in place and the same attempt can be completed with a correct
    // grant.
    requireArguments(args, { ...ATTEMPT, grant: expectGrant(binding, server) });
    Object.assign(binding, { attemptNonce: null, grant: args.grant });
    return { ok: true };
  }),

  "mcpAgentBindings:cancelAuthorizationForViewer": mutation(ATTEMPT, (context, args) => {
    // Only the attempt ends. A grant from an earlier sign-in stays.
    findBinding(context, args).binding.attemptNonce = null;
    return { ok: true };
  }),
};

/** The viewer's MCP servers, each with the agents that have signed in there. */
export function describeMcpServers(context: CallContext) {
  return listServers(context).map(({ bindings, connectionId, name, url }) => {
    // A null grant marks an agent that started to sign in but never finished. One that is signing
    // in again still counts, as its earlier grant is kept.
    const signedIn = Object.values(bindings).filter(({ grant }) => grant !== null);
    return { connectionId, name, url, agents: signedIn.map(({ agent }) => agent) };
  });
}

/**
 * The list is new but holds the model's own server objects, so changes to their bindings are
 * stored.
 */
function listServers(context: CallContext): McpServer[] {
  const { id } = requireViewer(context);
  return context.model.mcpServers.filter(({ ownerId }) => ownerId === id);
}

/**
 * Returns the server along with the binding, because the grant is checked against both. A nonce
 * replaced by a newer start no longer matches.
 */
function findBinding(context: CallContext, { attemptNonce, bindingId }: ValueOf<typeof ATTEMPT>) {
  for (const server of listServers(context)) {
    const binding = server.bindings[bindingId];
    if (binding?.attemptNonce === attemptNonce) return { binding, server };
  }
  throw new BackendError("This authorization attempt is no longer valid.");
}

/** The grant with which the agent uses the server from its machine. */
function expectGrant({ agent }: McpBinding, { name, url }: McpServer): ExpectedRecord {
  return {
    protocolVersion: 1,
    agent,
    // Any version of the same agent will do: for "codex", both "codex-1" and "codex-2" pass, but
    // "claude-1" doesn't.
    profileVersion: (value) => isFilledText(value) && value.startsWith(`${agent}-`),
    serverName: name,
    serverUrl: url,
    resourceUrl: isFilledText,
    issuer: isFilledText,
    redirectUri: isFilledText,
    clientId: isFilledText,
    clientSecret: orNull(isFilledText),
    accessToken: isFilledText,
    refreshToken: orNull(isFilledText),
    tokenType: isFilledText,
    expiresAt: orNull(isCount),
    scope: orNull(isFilledText),
    authorizationEndpoint: orNull(isFilledText),
    tokenEndpoint: orNull(isFilledText),
    registrationEndpoint: orNull(isFilledText),
    resourceMetadataUrl: orNull(isFilledText),
  };
}

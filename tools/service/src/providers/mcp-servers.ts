/*
 * Imitates MCP servers together with the authorization servers that guard them. An agent's first
 * call gets a 401, from which it finds the metadata, then a client id, the consent page and the
 * token endpoint. For each server, one closure holds the registered clients, the authorization
 * codes and the issued tokens, so a token from one server doesn't open another. Requests are
 * matched by origin and path.
 */
import { randomBytes, randomUUID } from "node:crypto";
import { json, text } from "node:stream/consumers";
import { ANTHROPIC, OPENAI } from "@orvane/forgebay-core/provider-addresses";
import { readRecord } from "@orvane/forgebay-core/read-value";
import type { Store } from "../model/store.ts";
import { createAuthorizationCodes } from "./authorization-codes.ts";
import { notFound, type Providers, sendJson, type Visit } from "./create-providers.ts";

/** How agents get a client id at an MCP server's authorization server. */
type Clients =
  /** The agents register themselves. */
  | "registered"
  /** The id is an address at which the agent's maker describes the agent. */
  | "described"
  /** The server's operator enters the agents by hand. */
  | "entered";

/**
 * Describes one practice server: `url` is the MCP endpoint itself, and `issuer` is the origin of
 * its authorization server, which may be the same origin.
 */
interface McpServer {
  url: string;
  issuer: string;
  clients: Clients;
  /** The scope that agents must request. The server gives it and its metadata's URL only in `WWW-Authenticate`. */
  scope?: string;
}

/**
 * `satisfies` checks the entries but keeps their exact keys, so that a misspelt server name is a
 * type error where this is used.
 */
export const MCP_SERVERS = {
  tickets: {
    url: "https://mcp.tickets.example/mcp",
    issuer: "https://login.tickets.example",
    clients: "registered",
    scope: "tickets:write",
  },
  // Is its own authorization server: agents assume this if a server names none.
  charts: { url: "https://charts.example/mcp", issuer: "https://charts.example", clients: "described" },
  payroll: { url: "https://payroll.example/mcp", issuer: "https://login.payroll.example", clients: "entered" },
} satisfies Record<string, McpServer>;

/**
 * Allows any port, and optionally one more segment of exactly 12 characters:
 * `/callback/abcdefghijkl` passes, while eleven letters don't.
 */
const REDIRECT_URI = /^http:\/\/127\.0\.0\.1:\d+\/callback(\/[\w-]{12})?$/;
const DESCRIPTIONS = [
  new RegExp(`^${ANTHROPIC.chat}/oauth/claude-code-client-metadata$`),
  new RegExp(`^${OPENAI.chatGpt}/oauth/codex/[\\w-]{12}/client\\.json$`),
];

/** Servers that let agents in with a person's consent. */
export function createMcpServers({ store }: { store: Store }): Providers {
  // Merges by host name, so servers must not share a host: the later one's handler would replace
  // the earlier one's.
  return Object.assign({}, ...Object.values(MCP_SERVERS).map((server) => createMcpServer(store, server)));
}

function createMcpServer(store: Store, { clients, issuer, scope, url }: McpServer): Providers {
  const { origin, pathname } = new URL(url);
  // Without a scope, this is the well-known address followed by the server's own path, such as
  // `/.well-known/oauth-protected-resource/mcp`. With a scope, it's an address that an agent
  // learns from the `WWW-Authenticate` header.
  const description = `${origin}/${scope ? "description" : `.well-known/oauth-protected-resource${pathname}`}`;
  // Access tokens that the token endpoint has issued and the MCP endpoint accepts. They last as
  // long as this object.
  const tokens = new Set<string>();
  /** Each registered client's redirect URI, by client id. */
  const registered = new Map<string, string>();
  const authorizations = createAuthorizationCodes(() => store.model.accounts, {
    provider: new URL(url).hostname.replace(/^mcp\./, ""),
    params: {
      // An unknown id gives undefined but a missing `redirect_uri` gives null, so the strict
      // comparison doesn't take two absent values for a match.
      client_id: (id, query) =>
        registered.get(id) === query.get("redirect_uri") ||
        (clients === "described" && DESCRIPTIONS.some((description) => description.test(id))),
      redirect_uri: (value) => REDIRECT_URI.test(value),
      ...(scope && { scope: (value) => value === scope }),
    },
    extras: { iss: issuer },
  });
  const answers: Record<string, (visit: Visit) => void | Promise<void>> = {
    [url]({ request, response }) {
      if (scope) response.setHeader("www-authenticate", `Bearer resource_metadata="${description}", scope="${scope}"`);
      const isIn = tokens.has(request.headers.authorization?.replace(/^Bearer /, "") ?? "");
      sendJson(response, isIn ? 200 : 401, isIn ? { jsonrpc: "2.0", id: 1, result: {} } : {});
    },
    [`${issuer}/.well-known/oauth-authorization-server`]: ({ response }) =>
      sendJson(response, 200, {
        issuer,
        authorization_endpoint: `${issuer}/authorize`,
        token_endpoint: `${issuer}/token`,
        ...(clients === "registered" && { registration_endpoint: `${issuer}/register` }),
        client_id_metadata_document_supported: clients === "described",
        response_types_supported: ["code"],
        code_challenge_methods_supported: ["S256"],
        token_endpoint_auth_methods_supported: ["none"],
        authorization_response_iss_parameter_supported: true,
      }),
    [`${issuer}/authorize`]: authorizations.showPage,
    [`${issuer}/register`]: register,
    [`${issuer}/token`]: answerTokenRequest,
  };
  // If the server is its own issuer, as `charts` is, its description stays unanswered and the
  // agent gets a "not found".
  if (origin !== issuer)
    answers[description] = ({ response }) =>
      sendJson(response, 200, { resource: url, authorization_servers: [issuer] });
  const answer = (visit: Visit) => {
    const { origin, pathname } = visit.url;
    return (answers[origin + pathname] ?? (() => notFound(visit.response)))(visit);
  };
  // Both hosts share one handler, because the keys of `answers` include the origin. If the hosts
  // are equal, one entry remains.
  return { [new URL(url).host]: answer, [new URL(issuer).host]: answer };

  async function register({ request, response }: Visit): Promise<void> {
    const client = readRecord(await json(request));
    const [redirectUri] = Array.isArray(client.redirect_uris) ? client.redirect_uris : [];
    // `test` turns a missing URI into the text "undefined", which doesn't match, so an absent or
    // empty list is refused too.
    const isSound = REDIRECT_URI.test(redirectUri) && client.token_endpoint_auth_method === "none";
    if (clients !== "registered" || !isSound) {
      sendJson(response, 400, { error: "invalid_client_metadata" });
      return;
    }
    const id = randomUUID();
    registered.set(id, redirectUri);
    // `client_id` comes last, so that it replaces any id that the agent has sent.
    sendJson(response, 201, { ...client, client_id: id });
  }

  async function answerTokenRequest({ request, response }: Visit): Promise<void> {
    const fields = Object.fromEntries(new URLSearchParams(await text(request)));
    // Checks the grant type first, so that a request of another type doesn't reach `redeem`.
    const grant = fields.grant_type === "authorization_code" && authorizations.redeem(fields);
    if (!grant) {
      sendJson(response, 400, { error: "invalid_grant" });
      return;
    }
    const [accessToken, refreshToken] = [randomBytes(32), randomBytes(32)].map((bytes) => bytes.toString("base64url"));
    tokens.add(accessToken!);
    sendJson(response, 200, {
      access_token: accessToken,
      refresh_token: refreshToken,
      token_type: "Bearer",
      expires_in: 3_600,
    });
  }
}

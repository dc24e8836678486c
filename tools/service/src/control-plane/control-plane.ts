/*
 * Serves sign-in, token refresh and relay tokens as JSON over HTTP. `answer` handles each request:
 * it sets the CORS headers, looks up a route by path, and writes the status and body that the
 * route returns. The routes keep no state themselves but work on the sessions, sign-ins and access
 * tokens passed in with the options. A sign-in takes two calls: the first returns a page address
 * and a verifier, and the second trades a code and that verifier for tokens.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";
import type { AccessTokens } from "../access-tokens.ts";
import { createPeerServer, type PeerServer } from "../peer-server.ts";
import type { Sessions, SessionTokens } from "./sessions.ts";
import type { SignIns } from "./sign-ins.ts";

export interface ControlPlaneOptions {
  port?: number;
  tls?: { key: string; cert: string };
  webOrigin(): string;
  tokens: AccessTokens;
  sessions: Sessions;
  signIns: SignIns;
  issueRelayToken(): string;
  /** Address of the page on which a person chooses an account or cancels the sign-in. */
  signInPage(id: string): string;
  /**
   * Called for unknown paths too, before the route runs, but not for OPTIONS requests.
   */
  onRequest?(request: { path: string; clientVersion: string | null }): void;
}

type Answer = [status: number, body: object];

/** The service's HTTP API: sign-in, token refresh and relay tokens. */
export function createControlPlane(options: ControlPlaneOptions): Promise<PeerServer> {
  const { issueRelayToken, tokens, sessions, signIns, signInPage, onRequest } = options;
  const routes: Record<string, (body: Record<string, unknown>, request: IncomingMessage) => Answer> = {
    "/auth/signin/start": ({ provider, redirect_to }) => {
      // Fields of the body may be missing or of any type, so each route turns them into strings
      // before use.
      const signIn = signIns.start(String(provider ?? "google"), String(redirect_to ?? ""));
      if (!signIn) return [400, { error: "invalid_redirect" }];
      return [200, { redirect: signInPage(signIn.id), verifier: signIn.verifier }];
    },
    "/auth/signin/finish": ({ code, verifier }) => {
      const userId = signIns.finish(String(code ?? ""), String(verifier ?? ""));
      return userId === null ? [401, { error: "invalid_code" }] : [200, describeTokens(sessions.start(userId))];
    },
    "/auth/refresh": ({ refresh_token }) => {
      // A renewal answers with the same two fields as a finished sign-in, so a client can store
      // both in the same way.
      const renewed = sessions.renew(String(refresh_token ?? ""));
      if (renewed) return [200, describeTokens(renewed)];
      return [401, { error: "invalid_refresh_token", message: "This login is no longer valid. Sign in again." }];
    },
    "/codex/init-relay-token": (_body, request) => {
      // This route ignores the body: the access token in the header alone decides.
      const claims = tokens.verify(request.headers.authorization?.replace(/^Bearer /, "") ?? "");
      return claims ? [200, { token: issueRelayToken() }] : [401, { error: "unauthorized" }];
    },
  };

  return createPeerServer({ port: options.port, tls: options.tls, webOrigin: options.webOrigin, answer });

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // The web application calls from another origin. Any may be allowed, as requests carry no cookies or the like.
    response.setHeader("access-control-allow-origin", "*");
    // A browser refuses to send headers from another origin that aren't listed here, so a new
    // client header must be added.
    response.setHeader(
      "access-control-allow-headers",
      "authorization, content-type, x-request-id, x-forgebay-client-version",
    );
    // Browsers ask with OPTIONS before such a request. The answer needs the headers set above, but
    // no route.
    if (request.method === "OPTIONS") {
      response.writeHead(204).end();
      return;
    }
    // Leaves out the query. The base is only there because `request.url` is relative.
    const path = new URL(request.url ?? "/", "http://localhost").pathname;
    // Other methods than POST get the same 404 as unknown paths.
    const route = request.method === "POST" && Object.hasOwn(routes, path) ? routes[path] : undefined;
    const clientVersion = request.headers["x-forgebay-client-version"];
    onRequest?.({ path, clientVersion: typeof clientVersion === "string" ? clientVersion : null });
    // The body is only read once a route is found.
    const [status, body] = route ? route(parseBody(await text(request)), request) : [404, { error: "not_found" }];
    response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));
  }
}

/**
 * The names that clients see; `/auth/refresh` reads `refresh_token` back under the same name.
 */
function describeTokens({ token, refreshToken }: SessionTokens): object {
  return { token, refresh_token: refreshToken };
}

function parseBody(body: string): JsonRecord {
  try {
    return readRecord(JSON.parse(body));
  } catch {
    // Malformed JSON counts as an empty body, so the route answers as it does for missing fields.
    return {};
  }
}

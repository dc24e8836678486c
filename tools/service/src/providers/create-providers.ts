import type { IncomingMessage, ServerResponse } from "node:http";
import type { Duplex } from "node:stream";
import { createPeerServer, type PeerServer, refuseUpgrade } from "../peer-server.ts";

/** A request to one of the providers. */
export interface Visit {
  request: IncomingMessage;
  response: ServerResponse;
  url: URL;
  /** Goes before the path of every link. */
  base: string;
}

/** The providers' request handlers, by host name. */
export type Providers = Record<string, (visit: Visit) => void | Promise<void>>;

export interface ProviderServers {
  /** All providers, each under its own host name. */
  secure: PeerServer;
  /** The same for browsers that can't reach this computer by those names: here, the path begins with the name. */
  plain: PeerServer;
}

export async function createProviders(
  providers: Providers,
  tls: { key: string; cert: string },
): Promise<ProviderServers> {
  const secure = await createPeerServer({
    tls,
    answer: (request, response) => {
      const url = new URL(request.url ?? "/", `https://${request.headers.host}`);
      return answer({ request, response, url, base: "" });
    },
    upgrade,
  });
  const plain = await createPeerServer({
    answer: (request, response) => {
      const [, host, rest] = /^\/([^/?]+)(.*)$/.exec(request.url ?? "") ?? [];
      const url = URL.parse(rest || "/", `https://${host}`);
      return url ? answer({ request, response, url, base: `/${host}` }) : notFound(response);
    },
  });
  return { secure, plain };

  function answer(visit: Visit): void | Promise<void> {
    const { hostname } = visit.url;
    return Object.hasOwn(providers, hostname) ? providers[hostname]!(visit) : notFound(visit.response);
  }
}

/** The `location` of a redirect. Browsers on the plain server, which has a `base`, reach other providers by path. */
export function findProvider(base: string, { host, href, pathname, protocol, search }: URL): string {
  return base && protocol === "https:" ? `/${host}${pathname}${search}` : href;
}

/** The Codex CLI asks for a WebSocket first, and goes on with plain requests. */
function upgrade(_request: IncomingMessage, socket: Duplex): void {
  refuseUpgrade(socket, 426);
}

export function sendJson(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));
}

export function notFound(response: ServerResponse): void {
  sendJson(response, 404, {});
}

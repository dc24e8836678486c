import { once } from "node:events";
import { createServer, type IncomingMessage, type Server } from "node:http";
import { type AddressInfo, connect, type Socket } from "node:net";
import { pipeline } from "node:stream";
import { isOwnConnection } from "../../is-own-connection.ts";
import { describeEnd } from "../../read-tcp-sockets.ts";
import type { RequestHooks } from "./web-request.ts";

/** What bypasses the proxy: everything but plain WebSockets. Those to this computer go through it, too. */
export const PROXY_BYPASS = "<-loopback>;http://*;https://*;wss://*";

/**
 * Chromium pauses a page's requests for us, but not the handshakes of its WebSockets. So they come through this proxy,
 * where the client's hooks see them. It doesn't keep the process alive.
 */
export async function startSocketProxy(hooks: Pick<RequestHooks, "run">): Promise<Server> {
  const server = createServer((_request, response) => void response.writeHead(501).end());
  // Refuses other users' programs, which would otherwise pass for the page.
  server.on("connection", (client: Socket) => isOwnConnection(client) || client.destroy());
  server.on("connect", (_request, client) => {
    client.write("HTTP/1.1 200 OK\r\n\r\n");
    server.emit("connection", client);
  });
  server.on("upgrade", (request: IncomingMessage, client: Socket) => {
    client.on("error", () => client.destroy());
    void forward(request, client);
  });
  server.listen(0, "127.0.0.1").unref();
  await once(server, "listening");
  const { address, port } = server.address() as AddressInfo;
  const ownEnd = describeEnd(address, port);
  return server;

  async function forward({ headers, method = "GET", rawHeaders, url }: IncomingMessage, client: Socket): Promise<void> {
    const target = URL.parse(`ws://${headers.host}${url}`);
    if (!target) return void client.destroy();
    const own = Object.fromEntries(rawHeaders.flatMap((name, at) => (at % 2 ? [] : [[name, rawHeaders[at + 1]!]])));
    const { cancel, requestHeaders = own } = await hooks.run({ url: target.href, method, headers: own });
    if (cancel) return void client.destroy();
    const server = connect(Number(target.port || 80), target.hostname.replace(/^\[|\]$/g, ""));
    // Ends connections to this proxy itself before the request goes out: a site could make it call itself forever.
    server.once("connect", () => {
      if (describeEnd(server.remoteAddress ?? "", server.remotePort ?? 0) === ownEnd) server.destroy();
    });
    const lines = Object.entries(requestHeaders).map(([name, value]) => `${name}: ${value}\r\n`);
    server.write(`${method} ${url} HTTP/1.1\r\n${lines.join("")}\r\n`);
    pipeline(client, server, client, () => {});
  }
}

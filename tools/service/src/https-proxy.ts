import { createServer, request } from "node:http";
import { type AddressInfo, connect } from "node:net";
import type { Duplex } from "node:stream";
import { isOwnConnection } from "@orvane/shell/is-own-connection";
import { findRoutedPort, type HostRoute } from "./find-routed-port.ts";

export interface HttpsProxy {
  readonly port: number;
  close(): Promise<void>;
}

/**
 * A proxy for programs that can't resolve the service's host names. It forwards connections for these names to the
 * service. All other connections go where they would without this proxy.
 */
export async function createHttpsProxy(
  routes: readonly HostRoute[],
  outerProxy = process.env.HTTPS_PROXY || process.env.https_proxy,
): Promise<HttpsProxy> {
  const sockets = new Set<Duplex>();
  const server = createServer((_request, response) => void response.writeHead(501).end());
  // Refuses other users: this proxy may send the credentials for the computer's own proxy.
  server.on("connection", (client) => isOwnConnection(client) || client.destroy());
  server.on("connect", ({ url = "" }, client, head) => {
    const fail = () => client.end("HTTP/1.1 502 Bad Gateway\r\n\r\n");
    const join = (target: Duplex) => {
      keep(target);
      client.write("HTTP/1.1 200 Connection established\r\n\r\n");
      target.write(head);
      client.pipe(target).pipe(client);
      client.once("close", () => target.destroy());
      target.once("close", () => client.destroy());
    };
    keep(client);
    const { hostname = "", port = "" } = URL.parse(`https://${url}`) ?? {};
    const routedPort = findRoutedPort(routes, hostname);
    if (routedPort === undefined && outerProxy) {
      askOuterProxy(outerProxy, url).then(join, fail);
    } else {
      const address = routedPort
        ? { host: "127.0.0.1", port: routedPort }
        : { host: hostname, port: Number(port || 443) };
      const target = connect(address)
        .once("connect", () => join(target))
        .once("error", fail);
    }
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));

  return {
    port: (server.address() as AddressInfo).port,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
        for (const socket of sockets) socket.destroy();
      }),
  };

  function keep(socket: Duplex): void {
    sockets.add(socket);
    socket.on("error", () => socket.destroy()).once("close", () => sockets.delete(socket));
  }
}

function askOuterProxy(proxy: string, target: string): Promise<Duplex> {
  const { hostname, password, port, username } = new URL(proxy);
  const credentials = Buffer.from(decodeURIComponent(`${username}:${password}`)).toString("base64");
  const headers = { host: target, ...(username && { "proxy-authorization": `Basic ${credentials}` }) };
  return new Promise((resolve, reject) => {
    request({ host: hostname, port: port || 80, method: "CONNECT", path: target, headers })
      .once("connect", ({ statusCode }, socket, head) => {
        socket.unshift(head);
        if (statusCode === 200) resolve(socket);
        else reject(socket.destroy());
      })
      .once("error", reject)
      .end();
  });
}

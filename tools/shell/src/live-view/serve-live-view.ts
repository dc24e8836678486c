import { randomBytes } from "node:crypto";
import { createServer } from "node:http";
import { type AddressInfo, createServer as createTcpServer, type ListenOptions, type Server } from "node:net";
import { WebSocketServer } from "ws";
import { HEIRLOOM_FD } from "../app/relaunch.ts";
import type { Controls } from "../control/create-controls.ts";
import type { Outside } from "../electron.ts";
import { createAdmission } from "./admission.ts";
import { createStage } from "./create-stage.ts";
import { createGivenFiles } from "./given-files.ts";
import { readPageFile } from "./page-files.ts";

/** Used if it's free, so that people can forward the same port over ssh each time. */
export const USUAL_PORT = 4700;
/** Environment variable that passes `secret` and `mark` on to a restarted client, which also inherits the listeners. */
const SUCCESSION = "ORVANE_LIVE_VIEW";

const HEADERS = {
  "cache-control": "no-store",
  "content-security-policy": "default-src 'self'; img-src 'self' data:; style-src 'self'; frame-ancestors 'none'",
  "referrer-policy": "no-referrer",
  "x-content-type-options": "nosniff",
};

/**
 * Shows the client on one page, in any browser. Resolves to its address: whoever has it can do all that the person at
 * the computer can.
 */
export async function serveLiveView(outside: Outside, controls: Controls): Promise<string> {
  const inherited = process.env[SUCCESSION];
  delete process.env[SUCCESSION];
  const [secret = makeKey(), mark = makeKey()] = inherited?.split(" ") ?? [];
  const { receive, mayConnect } = createAdmission(secret);
  const givenFiles = createGivenFiles();
  const stage = createStage(outside, controls, { mark, givenFiles });
  const sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: 64 * 1024 * 1024 });

  const server = createServer(async (request, response) => {
    const visit = receive(request);
    if (visit.file === null) {
      const type = "text/plain; charset=utf-8";
      const reason = visit.refusal || "The client was started anew. “npm start” has printed its new address.";
      response.writeHead(visit.refusal ? 403 : 404, { ...HEADERS, "content-type": type }).end(reason);
      return;
    }
    if (request.method === "POST" && visit.file.startsWith(givenFiles.start)) {
      const path = await givenFiles.keep(visit.file, request).catch(() => null);
      response.writeHead(path ? 200 : 500).end(path);
      return;
    }
    const found = await readPageFile(visit.file);
    if (found) response.writeHead(200, { ...HEADERS, "content-type": found.type }).end(found.body);
    else response.writeHead(404).end();
  });
  // By default, a request has five minutes to arrive. A large file takes longer on a slow line.
  server.requestTimeout = 0;
  server.on("upgrade", (request, socket, head) => {
    socket.on("error", () => socket.destroy());
    if (mayConnect(request)) sockets.handleUpgrade(request, socket, head, stage.enter);
    else socket.end("HTTP/1.1 404 Not Found\r\n\r\n");
  });
  // Also takes the port on IPv6, to which "localhost" resolves first. Another user could serve a page there and then
  // stop listening: that page's requests would come here, and pass for those of our own page.
  const ipv6Server = createTcpServer((socket) => void server.emit("connection", socket));
  const port = inherited ? await inherit() : await listenOnBoth(USUAL_PORT).catch(() => listenOnBoth(0));
  server.unref();
  ipv6Server.unref();
  outside.app.api.on("quit", () => {
    stage.close();
    givenFiles.remove();
    if (!outside.app.isRestarting()) {
      ipv6Server.close();
      server.close();
      return;
    }
    // Open live pages reconnect with the secret. If the port were free for a moment, another user could take it and
    // learn the secret.
    server.removeAllListeners("connection").on("connection", (socket) => socket.destroy());
    outside.app.passOn([server, ipv6Server]);
    process.env[SUCCESSION] = `${secret} ${mark}`;
  });
  return `http://127.0.0.1:${port}/${secret}/`;

  async function inherit(): Promise<number> {
    // Without IPv6, there is no second listener to inherit.
    await listen(ipv6Server, { fd: HEIRLOOM_FD + 1 }).catch(() => {});
    return listen(server, { fd: HEIRLOOM_FD });
  }

  async function listenOnBoth(wanted: number): Promise<number> {
    const port = await listen(server, { port: wanted, host: "127.0.0.1" });
    await listen(ipv6Server, { port, host: "::1" }).catch((error: NodeJS.ErrnoException) => {
      // Any other error means that there is no IPv6, so nobody else can listen there either.
      if (error.code !== "EADDRINUSE") return;
      server.close();
      throw error;
    });
    return port;
  }
}

function makeKey(): string {
  return randomBytes(24).toString("base64url");
}

function listen(server: Server, place: ListenOptions & { fd?: number }): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(place, () => resolve((server.address() as AddressInfo).port));
  });
}
